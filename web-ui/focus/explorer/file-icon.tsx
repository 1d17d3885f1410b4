import { useEffect, useSyncExternalStore } from "react";
import { classNames } from "../../kit/class-names.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import type { IconChoice } from "./icons/resolve-file-icon.js";

type IconTheme = typeof import("./icons/icon-theme.js");

/** Loaded with the first icon, because its table is large. */
const theme = new KeptState<{ loaded: IconTheme | null }>({ loaded: null });
let isAskedFor = false;

function load(): void {
  if (isAskedFor) return;
  isAskedFor = true;
  import("./icons/icon-theme.js").then(
    (loaded) => theme.change({ loaded }),
    // Don't report a failure, because the name next to the icon is enough. The next icon tries again.
    () => {
      isAskedFor = false;
    },
  );
}

interface FileIconProps extends Omit<IconChoice, "light"> {
  /** The name without its folder. */
  name: string;
  className?: string;
}

/** The icon of a file or folder, chosen by its name. */
export function FileIcon({ name, kind, open, className }: FileIconProps) {
  const loaded = useKeptState(theme, (state) => state.loaded);
  const isDark = useSyncExternalStore(onRootClass, () => document.documentElement.matches(".dark"));
  const classes = classNames("inline-block size-4 shrink-0", className);
  useEffect(load, []);
  if (!loaded) return <span aria-hidden="true" className={classes} />;
  const address = loaded.iconAddress(name, { kind, open, light: !isDark });
  return address && <img src={address} alt="" aria-hidden="true" draggable={false} className={classes} />;
}

function onRootClass(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: ["class"] });
  return () => observer.disconnect();
}
