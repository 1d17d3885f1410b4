import { useEffect, useRef } from "react";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";

/** An error message that keeps the line breaks of its text. */
export function ErrorBox({ text }: { text: string }) {
  const box = useRef<HTMLParagraphElement>(null);
  // Scrolls to the error, because the button that the user pressed may be far below, after a long list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new text.
  useEffect(() => {
    box.current?.scrollIntoView({ block: "nearest" });
  }, [text]);
  return (
    <p
      ref={box}
      role="alert"
      className="rounded-control border border-blocked/40 bg-blocked/14 px-3 py-2 text-blocked-badge whitespace-pre-wrap wrap-anywhere"
    >
      <TextWithSettingsPaths>{text}</TextWithSettingsPaths>
    </p>
  );
}
