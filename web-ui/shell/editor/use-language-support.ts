import type { LanguageSupport } from "@codemirror/language";
import { useEffect, useState } from "react";
import { languageByName } from "./languages.js";

/** Null until it has been fetched, and when it can't be. */
export function useLanguageSupport(name: string | null): LanguageSupport | null {
  const [loaded, setLoaded] = useState<{ name: string | null; support: LanguageSupport }>();
  useEffect(() => {
    let isWanted = true;
    languageByName(name)
      ?.load()
      .then(
        (support) => isWanted && setLoaded({ name, support }),
        () => {
          // The text shows without colours.
        },
      );
    return () => {
      isWanted = false;
    };
  }, [name]);
  // Fetched once, it is there from the first drawing on.
  return loaded?.name === name ? loaded.support : (languageByName(name)?.support ?? null);
}
