#!/bin/sh
# Stands in for the product's script that asks Samba about itself: samba_info.sh BASE_PATH OPTION
PATH=/usr/sbin:/usr/bin
case $2 in
  -v) smbstatus -V ;;
  -b) smbd -b ;;
  -c) testparm -sv ;;
esac
