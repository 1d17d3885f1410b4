import { type SettingsPath, splitAtSettingsPaths } from "../../common/settings-paths.js";

type Opener = (path: SettingsPath) => void;

/**
 * The functions that can open a section of the settings, the newest last. The settings dialog adds its own while it is
 * open, so that a link doesn't open a second dialog.
 */
const openers: Opener[] = [];

/**
 * Registers a function that opens a section of the settings. Only the newest one is called. Returns the function that
 * removes it.
 */
export function onSettingsPath(open: Opener): () => void {
  openers.push(open);
  return () => {
    openers.splice(openers.indexOf(open), 1);
  };
}

export const openSettingsPath = (path: SettingsPath): void => openers.at(-1)?.(path);

/** A text in which a settings path such as "Settings → Connections → Voxbury" is a button that opens it. */
export function TextWithSettingsPaths({ children }: { children: string }) {
  return splitAtSettingsPaths(children).map(({ text, path }, index) =>
    path ? (
      <button
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text keep their order.
        key={index}
        type="button"
        onClick={() => openSettingsPath(path)}
        className="rounded-control text-left font-medium underline underline-offset-2 hover:no-underline"
      >
        {text}
      </button>
    ) : (
      text
    ),
  );
}
