// The directory that the stand-ins of the agent daemon's libraries know: a text file, named by
// STANDIN_DIRECTORY in the environment, else /var/velmorix/standin_directory. Each line is an
// object, with its attributes separated by semicolons. A repeated attribute has several values.
//
//   category=Person;_UnixName=ann;_Uid=10001;memberOf=staff;memberOf=wheel
#pragma once

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

struct DirectoryObject {
    std::vector<std::pair<std::string, std::vector<std::string>>> attributes;

    const std::vector<std::string>* find(const std::string& name) const {
        for (const auto& attribute : attributes)
            if (attribute.first == name) return &attribute.second;
        return nullptr;
    }
    // Returns the first value of the attribute `name`, or an empty text.
    std::string get(const std::string& name) const {
        const auto* values = find(name);
        return values ? values->front() : "";
    }
    void add(const std::string& name, const std::string& value) {
        for (auto& attribute : attributes)
            if (attribute.first == name) return attribute.second.push_back(value);
        attributes.push_back({name, {value}});
    }
};

// Reads all objects of the file. Returns false when the file is missing, which stands for a daemon
// that is not running.
inline bool readDirectory(std::vector<DirectoryObject>& objects) {
    const char* path = getenv("STANDIN_DIRECTORY");
    std::ifstream file(path ? path : "/var/velmorix/standin_directory");
    for (std::string line; std::getline(file, line);) {
        std::istringstream attributes(line);
        DirectoryObject& object = objects.emplace_back();
        for (std::string text; std::getline(attributes, text, ';');) {
            const size_t equals = text.find('=');
            object.add(text.substr(0, equals), text.substr(equals + 1));
        }
    }
    return file.eof();
}

// Returns the objects that have all the `wanted` attribute values.
inline std::vector<DirectoryObject> findObjects(
    const std::vector<std::pair<std::string, std::string>>& wanted) {
    std::vector<DirectoryObject> objects;
    readDirectory(objects);
    std::erase_if(objects, [&](const DirectoryObject& object) {
        for (const auto& [name, value] : wanted)
            if (object.get(name) != value) return true;
        return false;
    });
    return objects;
}
