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
  // The first explanation would show its Markdown as it was written.
  const [file] = await Promise.all([import("./help/help-layer.js"), fetchMarkdown()]);
  return file.HelpLayer;
}, null);

/** Switches help mode, in which whatever the manual explains is outlined. */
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

/** Mounted once for the page. The outlines and their texts are fetched when help is first asked for. */
export function HelpModeOverlay() {
  useEffect(listenForHelpKeys, []);
  const isReading = useOpenDocumentation() !== null;
  // The whole manual lies over what the outlines explain.
  useEffect(() => {
    if (isReading) setHelpMode(false);
  }, [isReading]);
  return useHelpMode() ? <HelpLayer /> : null;
}
