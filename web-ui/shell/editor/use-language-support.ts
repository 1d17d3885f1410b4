import type { LanguageSupport } from "@codemirror/language";
import { useEffect, useState } from "react";
import { languageByName } from "./languages.js";

/** Returns the editor's support for a language. Null until it is loaded, or if it can't be loaded. */
export function useLanguageSupport(name: string | null): LanguageSupport | null {
  const [loaded, setLoaded] = useState<{ name: string | null; support: LanguageSupport }>();
  useEffect(() => {
    let isWanted = true;
    languageByName(name)
      ?.load()
      .then(
        (support) => isWanted && setLoaded({ name, support }),
        () => {
          // The text is shown without colours.
        },
      );
    return () => {
      isWanted = false;
    };
  }, [name]);
  // A language that was loaded before is available from the first render.
  return loaded?.name === name ? loaded.support : (languageByName(name)?.support ?? null);
}
