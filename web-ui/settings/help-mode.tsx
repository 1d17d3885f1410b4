import { useEffect } from "react";
import { Button } from "../kit/button.js";
import { classNames } from "../kit/class-names.js";
import { Icon } from "../kit/icon.js";
import { fetchMarkdown } from "../kit/markdown-block.js";
import { useOpenDocumentation } from "../shell/documentation.js";
import { onDemand } from "../shell/on-demand.js";
import { listenForHelpKeys } from "./help/help-keys.js";
import { setHelpMode, toggleHelpMode, useHelpMode } from "./help/help-mode-flag.js";

const HelpLayer = onDemand(async () => {
  // Loads the Markdown renderer too. Otherwise the first explanation would be shown as Markdown source.
  const [file] = await Promise.all([import("./help/help-layer.js"), fetchMarkdown()]);
  return file.HelpLayer;
}, null);

/** Switches help mode on or off. Help mode outlines everything that the manual explains. */
export function HelpModeToggle({ className }: { className?: string }) {
  const isOn = useHelpMode();
  return (
    <Button
      type="button"
      variant="icon"
      title={isOn ? "Leave help mode (Esc)" : "Help mode (?)"}
      aria-label="Help mode"
      aria-pressed={isOn}
      className={classNames("size-7!", isOn && "text-accent!", className)}
      onClick={toggleHelpMode}
    >
      <Icon name="help" />
    </Button>
  );
}

/**
 * Outlines what the manual explains while help mode is on. Must be mounted only once, because it also handles help
 * mode's keys.
 */
export function HelpModeOverlay() {
  useEffect(listenForHelpKeys, []);
  const isReading = useOpenDocumentation() !== null;
  // Switch off help mode when the manual opens, because the manual covers the outlined areas.
  useEffect(() => {
    if (isReading) setHelpMode(false);
  }, [isReading]);
  return useHelpMode() ? <HelpLayer /> : null;
}
