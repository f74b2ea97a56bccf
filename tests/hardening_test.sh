#!/bin/bash
# What is installed has a stack protector, checked library calls and read-only relocations.
set -euo pipefail

for program in "$BUILD"/{preflint/preflint,cardrig/cardrig,sluicer/sluicer,nss/libnss_velmorta.so.2}; do
  facts=$(readelf --wide --segments --dynamic --dyn-syms "$program")
  for protection in GNU_RELRO BIND_NOW __stack_chk_fail 'printf_chk' 'Elf file type is DYN'; do
    grep -q "$protection" <<<"$facts" || { echo "$program lacks $protection"; exit 1; }
  done
done
