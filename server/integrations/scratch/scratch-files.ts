import { join } from "node:path";
import { z } from "zod";
import { type UNCHANGED, UnreadableFileError } from "../../store/json-file.js";
import { getProjectDir } from "../../store/paths.js";
import { updateProjectFile } from "../../store/projects/project-file.js";
import { frozen, StateCache } from "../../store/state-cache.js";

const noteSchema = z.object({
  id: z.string(),
  /** Exactly as typed, including whitespace at both ends. */
  text: z.string(),
  createdAt: z.string(),
  editedAt: z.string().nullable(),
});
export type ScratchNote = z.infer<typeof noteSchema>;

const clipSchema = z.object({
  id: z.string(),
  text: z.string(),
  /** The card in whose terminal the text was copied. */
  cardId: z.string(),
  cardTitle: z.string(),
  createdAt: z.string(),
});
export type ScratchClip = z.infer<typeof clipSchema>;

/** A list that a project keeps in a file of its own. */
class ProjectList<Entry> {
  /** The cached lists, by project. Without them, an open drawer would read megabytes of clips every few seconds. */
  private readonly caches = new Map<string, StateCache<Entry[]>>();

  constructor(
    private readonly name: string,
    private readonly entries: z.ZodType<Entry[]>,
  ) {}

  async read(slug: string): Promise<Entry[]> {
    const pathOf = () => this.pathOf(slug);
    const cache =
      this.caches.get(slug) ??
      new StateCache<Entry[]>(pathOf, (stored) => frozen(this.entriesOf(stored, pathOf())));
    this.caches.set(slug, cache);
    return (await cache.read()) ?? [];
  }

  /** `change` may run twice, so it must not have side effects. */
  async change(
    slug: string,
    change: (entries: Entry[]) => Entry[] | typeof UNCHANGED | Promise<Entry[]>,
  ): Promise<void> {
    const path = this.pathOf(slug);
    await updateProjectFile<object>(slug, path, async (current) => {
      const next = await change(this.entriesOf(current, path));
      return Array.isArray(next) ? { [this.name]: next } : next;
    });
  }

  private pathOf(slug: string): string {
    return join(getProjectDir(slug), `${this.name}.json`);
  }

  private entriesOf(stored: object | null, path: string): Entry[] {
    if (!stored) return [];
    const entries = this.entries.safeParse(Reflect.get(stored, this.name));
    if (!entries.success) throw new UnreadableFileError(path);
    return entries.data;
  }
}

/** A project's notes, the oldest first. */
export const noteList = new ProjectList("notes", z.array(noteSchema));
/** The texts that were copied in a project's terminals, the newest first. */
export const clipList = new ProjectList("clips", z.array(clipSchema));
