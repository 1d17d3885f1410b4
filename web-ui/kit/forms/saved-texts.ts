import { watchPageEnd } from "./page-end.js";
import { SavedText } from "./saved-text.js";
import { UnsavedStorage } from "./unsaved-storage.js";

export interface SavedTextsRules {
  /** Whether a text is complete. If it isn't, it stays in its field and isn't saved. */
  isComplete?: (text: string) => boolean;
  /** Whether a part of the text is a password or a key. Other tabs then can't restore it. */
  hasSecret?: boolean;
  /**
   * Sends the text when the page closes, without waiting for a response. It is then usually stored before another tab
   * reads it.
   */
  sendLast?: (text: string, began: string) => void;
  /**
   * Whether a text is ready to be sent when the page closes. Half an address isn't, for example, and is kept for its
   * field instead. Leaving the field still saves it.
   */
  isWhole?: (text: string) => boolean;
  /** Whether the caller sends the text itself when the page closes, because something else has to be sent first. */
  isSentLast?: boolean;
  /** Whether saving merges the text with changes from elsewhere. Such a text can still be saved late, after a crash. */
  isMerged?: boolean;
}

interface Kept {
  text: SavedText;
  rules: SavedTextsRules;
}

const allKept = new Set<Kept>();

function isWhole({ text, rules }: Kept): boolean {
  const { draft } = text.state;
  return draft === null || [rules.isComplete, rules.isWhole].every((fits) => fits?.(draft) ?? true);
}

watchPageEnd({
  leave() {
    for (const kept of allKept)
      if (kept.rules.sendLast && isWhole(kept)) kept.text.sendLast(kept.rules.sendLast);
  },
});

/**
 * The texts of fields that save when the user leaves them. The name of a text contains the object that it belongs to,
 * such as "shop/e2eProductionUrl". A text that isn't stored yet is restored when its field is shown again.
 */
export class SavedTexts {
  private readonly all = new Map<string, Kept>();
  private readonly drawer: UnsavedStorage;

  constructor(name: string) {
    this.drawer = new UnsavedStorage(name, () =>
      [...this.all].flatMap(([key, kept]) => {
        const { left } = kept.text;
        const { rules } = kept;
        const isSent = (rules.isSentLast || rules.sendLast) && left?.error === null && isWhole(kept);
        // Other tabs may restore a merged text even if it was sent: saving it twice does no harm, and the server may
        // refuse what a closing page sends.
        const isOfTab = rules.hasSecret || (isSent && !rules.isMerged);
        return left
          ? [{ name: key, value: left, isOfTab, isForCrash: rules.isMerged && !rules.hasSecret }]
          : [];
      }),
    );
  }

  /**
   * Returns the text with this name, and creates it when its field is shown for the first time. `onMade` is then called
   * with it.
   */
  textOf(key: string, rules: SavedTextsRules = {}, onMade: (text: SavedText) => void = () => {}): SavedText {
    const known = this.all.get(key);
    if (known) return known.text;
    const text = new SavedText(rules.isComplete);
    const kept = { text, rules };
    this.all.set(key, kept);
    allKept.add(kept);
    const { draft, error, isClash, began, unsure } = Object(this.drawer.take(key));
    if (typeof draft === "string") text.resume({ draft, error, isClash, began, unsure }, rules.isMerged);
    onMade(text);
    return text;
  }
}
