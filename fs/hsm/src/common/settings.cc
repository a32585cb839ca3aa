/*
 * Keeps the settings in memory as three maps, one for each type, and a fourth with the text of
 * changes that haven't been stored yet. Setters write to both sides; reload() replaces the typed
 * maps through a loader, and store() hands the changes to it. One mutex guards these members, but
 * it is released while a loader works, so store() copies the changes before and compares them
 * after. The loader given last is remembered for the calls without an argument.
 */
#include "fs/hsm/src/common/settings.h"

#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

// Only getType() consults this table. Getters and setters take a key that isn't listed here, too.
static constexpr struct {
  std::string_view key;
  ConfigType type;
} valid_config[] = {
    {"directories.tokendir", CONFIG_TYPE_STRING},   {"objectstore.backend", CONFIG_TYPE_STRING},
    {"objectstore.altbackend", CONFIG_TYPE_STRING}, {"objectstore.usealtbackend", CONFIG_TYPE_BOOL},
    {"objectstore.type", CONFIG_TYPE_STRING},       {"log.level", CONFIG_TYPE_STRING},
    {"slots.removable", CONFIG_TYPE_BOOL},          {"slots.mechanisms", CONFIG_TYPE_STRING},
    {"token.kmip.retry.interval", CONFIG_TYPE_INT}, {"token.kmip.retry.attempts", CONFIG_TYPE_INT},
    {"token.kmip.read.timeout", CONFIG_TYPE_INT},
};

static const char* Text(bool value) { return value ? "true" : "false"; }

// The object is never deleted, so it stays usable while static objects are destroyed at exit. C++
// runs the initialisation once, even if threads arrive together.
Configuration* Configuration::i() {
  static auto* instance = new Configuration;
  return instance;
}

ConfigType Configuration::getType(std::string_view key) {
  for (const auto& known : valid_config) {
    if (key == known.key) return known.type;
  }
  return CONFIG_TYPE_UNSUPPORTED;
}

std::string Configuration::getString(const std::string& key, const std::string& byDefault) {
  {
    MutexLock l(mtx_);
    const auto found = values_.stringConfiguration.find(key);
    if (found != values_.stringConfiguration.end()) return found->second;
  }
  HSM_LOG(kHsmWarning, "Missing %s in configuration. Using default value: %s", key.c_str(),
          byDefault.c_str());
  return byDefault;
}

int Configuration::getInt(const std::string& key, int byDefault) {
  {
    MutexLock l(mtx_);
    const auto found = values_.integerConfiguration.find(key);
    if (found != values_.integerConfiguration.end()) return found->second;
  }
  HSM_LOG(kHsmWarning, "Missing %s in configuration. Using default value: %i", key.c_str(),
          byDefault);
  return byDefault;
}

bool Configuration::getBool(const std::string& key, bool byDefault) {
  {
    MutexLock l(mtx_);
    const auto found = values_.booleanConfiguration.find(key);
    if (found != values_.booleanConfiguration.end()) return found->second;
  }
  HSM_LOG(kHsmWarning, "Missing %s in configuration. Using default value: %s", key.c_str(),
          Text(byDefault));
  return byDefault;
}

void Configuration::setString(const std::string& key, const std::string& value) {
  MutexLock l(mtx_);
  values_.stringConfiguration[key] = changes_[key] = value;
}

void Configuration::setInt(const std::string& key, int value) {
  MutexLock l(mtx_);
  values_.integerConfiguration[key] = value;
  changes_[key] = std::to_string(value);
}

void Configuration::setBool(const std::string& key, bool value) {
  MutexLock l(mtx_);
  values_.booleanConfiguration[key] = value;
  changes_[key] = Text(value);
}

bool Configuration::reload(ConfigLoader* loader) {
  {
    MutexLock l(mtx_);
    // Only the pointer is kept, so the loader has to outlive later calls of reload() and store().
    configLoader_ = loader;
  }
  return reload();
}

bool Configuration::reload() {
  MutexLock l(mtx_);
  ConfigLoader* const loader = configLoader_;
  // Other threads can go on using the settings while the loader works.
  l.Unlock();
  if (!loader) return false;
  SettingValues values;
  const bool loaded = loader->loadConfiguration(&values);
  if (!loaded) HSM_LOG(kHsmError, "Failed to load the configuration");
  l.Lock();
  // Both members change under one lock, so readers see the old set or the new one, not a mixture.
  // This also runs after a failed load, so the earlier settings don't survive one.
  values_ = std::move(values);
  changes_.clear();
  return loaded;
}

bool Configuration::store(ConfigLoader* loader) {
  {
    MutexLock l(mtx_);
    configLoader_ = loader;
  }
  return store();
}

bool Configuration::store() {
  MutexLock l(mtx_);
  ConfigLoader* const loader = configLoader_;
  const auto changes = changes_;
  l.Unlock();
  if (!loader) return false;
  if (!loader->storeConfiguration(changes)) {
    HSM_LOG(kHsmError, "Failed to store the configuration");
    return false;
  }
  // Once only: others may change these next.
  l.Lock();
  // If "log.level" was stored as "info" while another thread set it to "debug", the values differ
  // and the entry stays for the next store().
  std::erase_if(changes_, [&](const auto& change) {
    const auto stored = changes.find(change.first);
    return stored != changes.end() && stored->second == change.second;
  });
  return true;
}

// This goes through the shared Configuration, so a call also drops changes there that weren't
// stored. "kmip" is the answer when the load succeeds but has no such key.
std::string getBackendStoreType() {
  Configuration* const settings = Configuration::i();
  return settings->reload(SimpleConfigLoader::i())
             ? settings->getString("objectstore.backend", "kmip")
             : "";
}

}  // namespace vexa::fs::hsm
