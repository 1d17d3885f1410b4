/** As much of a blueprint as others read. */
export interface Blueprint {
  id: string;
  name: string;
  linkedDir: string | null;
  syncSlug: string | null;
  stack: string;
}

/** The architecture boards of this machine. */
export class BlueprintStore {
  async list(): Promise<Blueprint[]> {
    return [];
  }

  async get(_id: string): Promise<Blueprint | null> {
    return null;
  }
}
