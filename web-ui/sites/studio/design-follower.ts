/** If the editor hasn't opened a design after this time, the page follows the editor again. */
const OPENING_LIMIT_MS = 10_000;

interface FollowerOptions {
  /** Tells the editor to open a design. */
  open(designId: string): void;
  /** Called when the editor shows another design than before. */
  onShown(designId: string): void;
  limitMs?: number;
}

/**
 * Keeps the page and its editor on the same design. The editor can also open a design by itself. While it opens the one
 * that the page has requested, it still reports the previous one, which must be ignored.
 */
export class DesignFollower {
  private pending: string | null = null;
  private shown: string | null = null;
  /** The design that the editor has reported while the requested one was being opened. */
  private heard: string | null = null;
  private limit: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: FollowerOptions) {}

  request(designId: string | null): void {
    if (designId === null || designId === (this.pending ?? this.shown)) return;
    this.forget();
    this.pending = designId;
    // If the requested design doesn't open, the page must be told about the previous one again.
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

  /** Called when the editor has restarted and doesn't show a design yet. */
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
