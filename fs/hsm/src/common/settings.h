// The key store's settings: a small file of "key = value" lines that the PKCS#11 module reads, too.
// Any thread may use the objects here.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "fs/common/mutex.h"

namespace vexa::fs::hsm {

enum ConfigType {
  CONFIG_TYPE_UNSUPPORTED,
  CONFIG_TYPE_STRING,
  CONFIG_TYPE_INT,
  CONFIG_TYPE_BOOL,
};

struct SettingValues {
  std::map<std::string, std::string> stringConfiguration;
  std::map<std::string, int> integerConfiguration;
  std::map<std::string, bool> booleanConfiguration;
};

class ConfigLoader {
 public:
  virtual ~ConfigLoader() = default;
  virtual bool loadConfiguration(SettingValues* values) = 0;
  // Stores these settings and leaves all others as they are.
  virtual bool storeConfiguration(const std::map<std::string, std::string>& changes) = 0;
};

// The settings in memory: those of the last reload, and the changes since then.
class Configuration {
 public:
  static Configuration* i();

  // CONFIG_TYPE_UNSUPPORTED for an unknown key.
  static ConfigType getType(std::string_view key);

  // The default, after a warning, when the key has no value of that type.
  std::string getString(const std::string& key, const std::string& byDefault = {});
  int getInt(const std::string& key, int byDefault = 0);
  bool getBool(const std::string& key, bool byDefault = false);

  void setString(const std::string& key, const std::string& value);
  void setInt(const std::string& key, int value);
  void setBool(const std::string& key, bool value);

  // Reads the settings again, and drops changes that weren't stored. Returns false, without any
  // values, when there is no loader or it fails.
  bool reload();
  bool reload(ConfigLoader* loader);
  // False when the changes couldn't be stored.
  bool store();
  bool store(ConfigLoader* loader);

 private:
  Mutex mtx_;
  SettingValues values_ VEXA_GUARDED_BY(mtx_);
  std::map<std::string, std::string> changes_ VEXA_GUARDED_BY(mtx_);
  ConfigLoader* configLoader_ VEXA_GUARDED_BY(mtx_) = nullptr;
};

// Finds, reads and changes the file.
class SimpleConfigLoader : public ConfigLoader {
 public:
  static SimpleConfigLoader* i();

  bool loadConfiguration(SettingValues* values) override;
  bool storeConfiguration(const std::map<std::string, std::string>& changes) override;

  // VEXAHSM_CONF, else the user's own file if there is one, else that of the installation.
  static std::string getConfigPath();
  static bool string2bool(std::string text, bool* value);
};

// The configured primary back end, after a reload of the settings; empty when that fails.
std::string getBackendStoreType();

}  // namespace vexa::fs::hsm
