import { textOf } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { readStateFile, UnreadableFileError, updateJsonFile } from "../json-file.js";
import type { SecretItems } from "./keychain.js";

/** Where the configuration keeps a secret on a machine without a keychain. */
export interface ConfigLocation {
  /** The secret's name in messages. */
  label: string;
  get(config: AppConfig): unknown;
  /** Undefined removes the secret. */
  set(config: AppConfig, secret: string | undefined): void;
}

export interface SecretStoreOptions {
  items: SecretItems;
  configPath: string;
  log: (message: string) => void;
}

const RETIRED_ITEM = "publish-token";

/**
 * Stores secrets by name: in the keychain if there is one, otherwise in the configuration. Secrets also stay in memory,
 * so that reading never waits for the keychain, which may ask the user.
 */
export class SecretStore {
  /** Whether `open` has read the secrets. Stays false if the keychain was locked. */
  isReady = false;
  /** Whether `open` or `reload` has read the secrets. */
  isKnown = false;
  readonly hasKeychain: boolean;
  private readonly items: SecretItems;
  private readonly configPath: string;
  private readonly log: (message: string) => void;
  private readonly locations: ReadonlyMap<string, ConfigLocation>;
  private cache = new Map<string, string>();

  constructor(
    { items, configPath, log }: SecretStoreOptions,
    locations: ReadonlyMap<string, ConfigLocation>,
  ) {
    this.items = items;
    this.hasKeychain = items.available();
    this.configPath = configPath;
    this.log = log;
    this.locations = locations;
  }

  /** Returns a secret from memory. Empty if there is none. */
  read(name: string): string {
    return this.cache.get(name) ?? "";
  }

  /**
   * Reads all secrets that can be in the configuration, and moves those that are there to the keychain, if there is
   * one. Returns the configuration as it was read.
   */
  async open(): Promise<AppConfig> {
    const config = await this.readConfig();
    const cache = new Map<string, string>();
    const moved = new Map<ConfigLocation, string>();
    await Promise.all(
      [...this.locations].map(async ([name, location]) => {
        const secret = textOf(location.get(config));
        // A secret in the file is the newest one, because an older version or the user has put it there.
        cache.set(name, secret || (await this.readItem(name)));
        if (secret && this.hasKeychain && (await this.moveToKeychain(name, secret, location)))
          moved.set(location, secret);
      }),
    );
    const isRetired = await this.retirePublishToken(config);
    if (moved.size > 0 || isRetired) {
      await this.changeConfig((current) => {
        delete current.cloudflareApiToken;
        for (const [location, secret] of moved) {
          // Keep a newer secret that another process has stored in the meantime.
          if (location.get(current) === secret) location.set(current, undefined);
        }
      });
    }
    this.cache = cache;
    this.isReady = true;
    this.isKnown = true;
    return config;
  }

  /** Reads the selected secrets again, because another process may have stored newer ones. */
  async reload(isWanted: (name: string, config: AppConfig) => boolean = () => true): Promise<void> {
    const config = await this.readConfig();
    const wanted = [...this.locations].filter(([name]) => isWanted(name, config));
    const secrets = await Promise.all(
      wanted.map(
        async ([name, location]): Promise<[string, string]> => [
          name,
          textOf(location.get(config)) || (await this.readItem(name)),
        ],
      ),
    );
    for (const [name, secret] of secrets) this.cache.set(name, secret);
    this.isKnown = true;
  }

  /** Loads secrets that only the keychain contains, so that `read` can return them. */
  async load(names: readonly string[]): Promise<void> {
    await Promise.all(names.map(async (name) => this.cache.set(name, await this.readItem(name))));
  }

  async store(name: string, secret: string): Promise<void> {
    const location = this.locations.get(name);
    if (this.hasKeychain) {
      await this.items.write(name, secret);
      this.cache.set(name, secret);
      if (location) await this.removeFromConfig(location);
    } else if (location) {
      await this.changeConfig((config) => location.set(config, secret));
      this.cache.set(name, secret);
    } else {
      throw new Error("This computer has no keychain in which to store a secret.");
    }
  }

  async remove(name: string): Promise<void> {
    if (this.hasKeychain) await this.items.remove(name);
    const location = this.locations.get(name);
    if (location) await this.removeFromConfig(location);
    this.cache.delete(name);
  }

  /** Stores a secret in the keychain and checks whether it is really there. */
  async storeChecked(name: string, secret: string): Promise<boolean> {
    await this.items.write(name, secret);
    const isStored = (await this.items.read(name)) === secret;
    if (isStored) this.cache.set(name, secret);
    return isStored;
  }

  private async readItem(name: string): Promise<string> {
    return this.hasKeychain ? ((await this.items.read(name)) ?? "") : "";
  }

  private async moveToKeychain(name: string, secret: string, location: ConfigLocation): Promise<boolean> {
    const isStored = await this.storeChecked(name, secret).catch(() => false);
    if (!isStored)
      this.log(`Could not move the ${location.label} into the Keychain; it stays in config.json.`);
    return isStored;
  }

  /**
   * Removes an old credential for publishing designs. The team cloud publishes them now, so no machine needs it.
   * Returns whether the configuration contained it.
   */
  private async retirePublishToken(config: AppConfig): Promise<boolean> {
    let wasThere = config.cloudflareApiToken !== undefined;
    const isInConfig = wasThere;
    try {
      if (await this.readItem(RETIRED_ITEM)) {
        await this.items.remove(RETIRED_ITEM);
        wasThere = true;
      }
    } catch {
      this.log("minted tokens: could not remove the retired Cloudflare publish token from the Keychain");
    }
    if (wasThere) this.log("minted tokens: removed the retired Cloudflare publish token");
    return isInConfig;
  }

  private async readConfig(): Promise<AppConfig> {
    try {
      return (await readStateFile<AppConfig>(this.configPath)).value ?? defaultConfig();
    } catch (error) {
      if (error instanceof UnreadableFileError) throw new Error("config.json could not be parsed");
      throw error;
    }
  }

  private async removeFromConfig(location: ConfigLocation): Promise<void> {
    if (location.get(await this.readConfig()) === undefined) return;
    await this.changeConfig((config) => location.set(config, undefined));
  }

  /** `change` must not ask the keychain, because that may take longer than other processes wait for the file. */
  private async changeConfig(change: (config: AppConfig) => void): Promise<void> {
    await updateJsonFile<AppConfig>(this.configPath, (current) => {
      const next = current ?? defaultConfig();
      change(next);
      return next;
    });
  }
}
