import { textOf } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { readStateFile, UnreadableFileError, updateJsonFile } from "../json-file.js";
import type { SecretItems } from "./keychain.js";

/** Where the configuration keeps a secret on a machine without a keychain. */
export interface ConfigPlace {
  /** What messages call it. */
  label: string;
  get(config: AppConfig): unknown;
  /** Undefined takes it out. */
  set(config: AppConfig, secret: string | undefined): void;
}

export interface SecretStoreOptions {
  items: SecretItems;
  configPath: string;
  log: (message: string) => void;
}

const RETIRED_ITEM = "publish-token";

/**
 * Keeps secrets by name: in the keychain where there is one, else in the configuration. Reading never waits,
 * since what was loaded or stored stays in memory; the keychain may ask the user and take seconds.
 */
export class SecretStore {
  /** False until `open` has read the secrets, so also when the keychain was locked then. */
  isReady = false;
  /** The same, also when only `reload` has read them. */
  isKnown = false;
  readonly hasKeychain: boolean;
  private readonly items: SecretItems;
  private readonly configPath: string;
  private readonly log: (message: string) => void;
  private readonly places: ReadonlyMap<string, ConfigPlace>;
  private cache = new Map<string, string>();

  constructor({ items, configPath, log }: SecretStoreOptions, places: ReadonlyMap<string, ConfigPlace>) {
    this.items = items;
    this.hasKeychain = items.available();
    this.configPath = configPath;
    this.log = log;
    this.places = places;
  }

  /** Empty for a secret that is not there. */
  read(name: string): string {
    return this.cache.get(name) ?? "";
  }

  /**
   * Reads all secrets that have a place in the configuration, and moves those still in it to the keychain.
   * Gives the configuration as it was read.
   */
  async open(): Promise<AppConfig> {
    const config = await this.readConfig();
    const cache = new Map<string, string>();
    const moved = new Map<ConfigPlace, string>();
    await Promise.all(
      [...this.places].map(async ([name, place]) => {
        const secret = textOf(place.get(config));
        // What is in the file was put there last, by an older build or by hand.
        cache.set(name, secret || (await this.readItem(name)));
        if (secret && this.hasKeychain && (await this.moveToKeychain(name, secret, place)))
          moved.set(place, secret);
      }),
    );
    const isRetired = await this.retirePublishToken(config);
    if (moved.size > 0 || isRetired) {
      await this.changeConfig((current) => {
        delete current.cloudflareApiToken;
        for (const [place, secret] of moved) {
          // One that another process stored meanwhile stays.
          if (place.get(current) === secret) place.set(current, undefined);
        }
      });
    }
    this.cache = cache;
    this.isReady = true;
    this.isKnown = true;
    return config;
  }

  /** Reads again what another process may have stored since, but for secrets that the caller can't use. */
  async reload(isWanted: (name: string, config: AppConfig) => boolean = () => true): Promise<void> {
    const config = await this.readConfig();
    const wanted = [...this.places].filter(([name]) => isWanted(name, config));
    const secrets = await Promise.all(
      wanted.map(
        async ([name, place]): Promise<[string, string]> => [
          name,
          textOf(place.get(config)) || (await this.readItem(name)),
        ],
      ),
    );
    for (const [name, secret] of secrets) this.cache.set(name, secret);
    this.isKnown = true;
  }

  /** Loads secrets that only the keychain keeps, so that `read` knows them. */
  async load(names: readonly string[]): Promise<void> {
    await Promise.all(names.map(async (name) => this.cache.set(name, await this.readItem(name))));
  }

  async store(name: string, secret: string): Promise<void> {
    const place = this.places.get(name);
    if (this.hasKeychain) {
      await this.items.write(name, secret);
      this.cache.set(name, secret);
      if (place) await this.removeFromConfig(place);
    } else if (place) {
      await this.changeConfig((config) => place.set(config, secret));
      this.cache.set(name, secret);
    } else {
      throw new Error("This machine has no keychain to store a secret in.");
    }
  }

  async remove(name: string): Promise<void> {
    if (this.hasKeychain) await this.items.remove(name);
    const place = this.places.get(name);
    if (place) await this.removeFromConfig(place);
    this.cache.delete(name);
  }

  /** Stores a secret in the keychain and looks whether it is really there. */
  async storeChecked(name: string, secret: string): Promise<boolean> {
    await this.items.write(name, secret);
    const isStored = (await this.items.read(name)) === secret;
    if (isStored) this.cache.set(name, secret);
    return isStored;
  }

  private async readItem(name: string): Promise<string> {
    return this.hasKeychain ? ((await this.items.read(name)) ?? "") : "";
  }

  private async moveToKeychain(name: string, secret: string, place: ConfigPlace): Promise<boolean> {
    const isStored = await this.storeChecked(name, secret).catch(() => false);
    if (!isStored) this.log(`Could not move the ${place.label} into the Keychain; it stays in config.json.`);
    return isStored;
  }

  /** Designs are published by the team cloud now, so no machine needs a credential for it any more. */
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

  private async removeFromConfig(place: ConfigPlace): Promise<void> {
    if (place.get(await this.readConfig()) === undefined) return;
    await this.changeConfig((config) => place.set(config, undefined));
  }

  /** The keychain is never asked in here: it may take longer than others wait for the file. */
  private async changeConfig(change: (config: AppConfig) => void): Promise<void> {
    await updateJsonFile<AppConfig>(this.configPath, (current) => {
      const next = current ?? defaultConfig();
      change(next);
      return next;
    });
  }
}
