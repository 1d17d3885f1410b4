import { Drawer } from "./drawer.js";
import { watchPageEnd } from "./page-end.js";
import { SavedText } from "./saved-text.js";

export interface SavedTextsRules {
  /** What is not complete waits in its field, unsaved. */
  isComplete?: (text: string) => boolean;
  /** A part of it is a password or a key. */
  hasSecret?: boolean;
  /** For a page that closes, and gets no answer any more: so it has mostly arrived when another tab looks. */
  sendLast?: (text: string, began: string) => void;
  /** What is not whole, such as half an address, isn't sent then, and waits in its field. */
  isWhole?: (text: string) => boolean;
  /** Whoever asks for it sends it then, since something else has to leave before it. */
  isSentLast?: boolean;
  /** Its save brings it together with what others have made of it. So it may come late, after a crash. */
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
 * Texts that save when their field is left, by a name that has the object in it: "shop/e2eProductionUrl". What is not
 * stored is there again with its field.
 */
export class SavedTexts {
  private readonly all = new Map<string, Kept>();
  private readonly drawer: Drawer;

  constructor(name: string) {
    this.drawer = new Drawer(name, () =>
      [...this.all].flatMap(([key, kept]) => {
        const { left } = kept.text;
        const { rules } = kept;
        const isSent = (rules.isSentLast || rules.sendLast) && left?.error === null && isWhole(kept);
        // One that is merged may come twice, and the server may refuse what a closed page has sent.
        const isOfTab = rules.hasSecret || (isSent && !rules.isMerged);
        return left
          ? [{ name: key, value: left, isOfTab, isForCrash: rules.isMerged && !rules.hasSecret }]
          : [];
      }),
    );
  }

  /** `onMade` hears of a text when its field shows for the first time. */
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
