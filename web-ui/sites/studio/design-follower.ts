/** How long the editor has to open a design before the page follows it again. */
const OPENING_LIMIT_MS = 10_000;

interface FollowerOptions {
  /** Has the editor open a design. */
  open(designId: string): void;
  /** The editor shows another design than before. */
  onShown(designId: string): void;
  limitMs?: number;
}

/**
 * Keeps the page and its editor at the same design. The editor may open one by itself, and while it opens the one that
 * the page asked for, it still talks of the last one.
 */
export class DesignFollower {
  private pending: string | null = null;
  private shown: string | null = null;
  /** What the editor talked of in the meantime. */
  private heard: string | null = null;
  private limit: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: FollowerOptions) {}

  request(designId: string | null): void {
    if (designId === null || designId === (this.pending ?? this.shown)) return;
    this.forget();
    this.pending = designId;
    // Should this one not open, the page has to hear of the last one again.
    this.shown = null;
    this.limit = setTimeout(() => this.giveUp(), this.options.limitMs ?? OPENING_LIMIT_MS);
    this.options.open(designId);
  }

  editorShows(designId: string): void {
    if (this.pending !== null && this.pending !== designId) {
      this.heard = designId;
      return;
    }
    this.forget();
    if (this.shown === designId) return;
    this.shown = designId;
    this.options.onShown(designId);
  }

  /** The editor has begun anew, and shows nothing yet. */
  restart(): void {
    this.forget();
    this.shown = null;
  }

  close(): void {
    this.forget();
  }

  private giveUp(): void {
    const { heard } = this;
    this.forget();
    if (heard !== null) this.editorShows(heard);
  }

  private forget(): void {
    clearTimeout(this.limit);
    this.pending = null;
    this.heard = null;
  }
}
