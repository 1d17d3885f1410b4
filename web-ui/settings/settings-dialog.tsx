/*
 * Shows the appearance and editor settings as tabs in a modal. An entry of tabs supplies the
 * label, the hint and the component to draw, so another tab needs just another entry there.
 */
import { useState } from "react";
import { Modal } from "../kit/modal.js";
import { Tabs } from "../kit/tabs.js";
import { AppearanceSettings } from "../theme/appearance-settings.js";
import { EditorSettings } from "../theme/editor-settings.js";

export interface SettingsDialogProps {
  onClose: () => void;
  /** A tab's key, or "gettingStarted" on a first run, which has no tab yet. */
  initialTab?: string;
}

const tabs = [
  {
    key: "theme",
    label: "Appearance",
    hint: "Palette, accent and interface scale. This machine only.",
    Body: AppearanceSettings,
  },
  {
    key: "editor",
    label: "Editor",
    hint: "How the Focus code editor behaves for you.",
    Body: EditorSettings,
  },
];

export function SettingsDialog({ onClose, initialTab }: SettingsDialogProps) {
  const [picked, pick] = useState<string>();
  // A tab that the user picked wins over initialTab. A key that matches no tab, or no key at all,
  // falls back to the first tab, Appearance.
  const shown = tabs.find(({ key }) => key === (picked ?? initialTab)) ?? tabs[0];
  if (!shown || initialTab === "gettingStarted") return null;
  const { key, hint, Body } = shown;
  return (
    <Modal open size="lg" title="Settings" className="h-[44rem]" onClose={onClose}>
      <Tabs tabs={tabs} active={key} onChange={pick} className="mb-3" />
      <p className="mb-5 text-muted">{hint}</p>
      <Body />
    </Modal>
  );
}
