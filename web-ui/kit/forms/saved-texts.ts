import { Drawer } from "./drawer.js";
import { SavedText } from "./saved-text.js";

export interface SavedTextsRules {
  /** What is not complete waits in its field, unsaved. */
  isComplete?: (text: string) => boolean;
  /** A part of it is a password or a key. */
  hasSecret?: boolean;
  /** A page that closes sends what is typed, so that has mostly arrived when another tab looks. */
  isSentLast?: boolean;
  /** Its save brings it together with what others have made of it. So it may come late, after a crash. */
  isMerged?: boolean;
}

/** Texts that save when their field is left, by name. What is not stored is there again with its field. */
export class SavedTexts {
  private readonly all = new Map<string, { text: SavedText; rules: SavedTextsRules }>();
  private readonly drawer: Drawer;

  constructor(name: string) {
    this.drawer = new Drawer(name, () =>
      [...this.all].flatMap(([key, { text, rules }]) => {
        const { left } = text;
        const isOfTab = rules.hasSecret || (rules.isSentLast && left?.error === null);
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
    this.all.set(key, { text, rules });
    const { draft, error, isClash, began } = Object(this.drawer.take(key));
    if (typeof draft === "string") text.resume({ draft, error, isClash, began }, rules.isMerged);
    onMade(text);
    return text;
  }
}
