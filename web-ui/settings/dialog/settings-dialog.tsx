/*
 * Shows the settings dialog, with a list of sections beside the tabs and panes of the open one.
 * The outer component holds the open section. The inner one holds what lasts while the dialog is
 * open: unsaved drafts, the tab picked in each section, and a counter that forces a tab to be
 * created again. The list, the button back to the first steps and links to a settings path all
 * change the section through `sectionToOpen`. Closing first asks the drafts, which can hold it
 * back.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext, DraftSectionContext } from "../../kit/forms/use-draft.js";
import { Icon } from "../../kit/icon.js";
import { Modal } from "../../kit/modal.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { Tabs } from "../../kit/tabs.js";
import { onSettingsPath } from "../../kit/text-with-settings-paths.js";
import { type SettingsSectionRecord, settingsSections } from "./sections.js";
import { TabBodies } from "./tab-bodies.js";
import { type SettingsRights, sectionToOpen, visibleTabs } from "./visible-sections.js";

export interface SettingsDialogProps {
  onClose: () => void;
  /** A section's key, or any other key that `settingsSectionForKey` knows. */
  initialTab?: string;
  /** The key of a tab in that section. */
  initialInnerTab?: string | undefined;
}

const FIRST_STEPS = "gettingStarted";

export function SettingsDialog({ onClose, initialTab, initialInnerTab }: SettingsDialogProps) {
  // Read on the first render only, so a later change of `initialTab` doesn't move an open dialog.
  // Without a section, nothing is rendered.
  const [section, setSection] = useState(() => sectionToOpen(initialTab));
  return (
    section && (
      <OpenDialog section={section} innerTab={initialInnerTab} onSection={setSection} onClose={onClose} />
    )
  );
}

interface OpenDialogProps {
  section: SettingsSectionRecord;
  innerTab: string | undefined;
  onSection: (section: SettingsSectionRecord) => void;
  onClose: () => void;
}

function OpenDialog({ section, innerTab, onSection, onClose }: OpenDialogProps) {
  const [drafts] = useState(() => new DraftScope());
  // The picked tab by section key, so that returning to a section shows the tab last used there.
  // `innerTab` counts as a pick for the first section only.
  const [pickedTabs, setPickedTabs] = useState<Readonly<Record<string, string>>>(
    innerTab === undefined ? {} : { [section.key]: innerTab },
  );
  const content = useRef<HTMLDivElement>(null);
  /** Whether the dialog was opened at the first steps. Other sections then have a button that leads back to them. */
  const [hasFirstSteps] = useState(section.key === FIRST_STEPS);

  const tabs = visibleTabs(section, useSettingsRights(section.key));
  // A picked key may be unknown, or belong to a tab that the user's rights hide. The first visible
  // tab then stands in, but the pick is kept, so the picked tab appears as soon as the rights
  // allow it.
  const tab = tabs.find(({ key }) => key === pickedTabs[section.key]) ?? tabs[0];
  const shownTab = `${section.key} ${tab?.key}`;
  // Runs before the browser paints, so the old scroll position isn't seen. The element that
  // scrolls is the direct parent of `content`, so a wrapper put between them would break this.
  useLayoutEffect(() => {
    // Each tab starts at its top.
    if (shownTab) content.current?.parentElement?.scrollTo({ top: 0 });
  }, [shownTab]);

  /**
   * Changes when the user returns to an unsaved edit. The tab is then created again, and opens what was being edited.
   */
  const [visit, setVisit] = useState(0);
  const tabKey = tab?.key;
  const tabName = tabs.length > 1 && tab ? `${section.label} → ${tab.label}` : section.label;
  // Passed to the panes by context, so that a draft knows its place in the dialog. It is memoized
  // to give them a new object only when that place changes.
  const draftSection = useMemo(
    () => ({
      name: tabName,
      // Restores section and tab together. The counter is needed when that tab is already shown:
      // only a changed `key` makes React create it again.
      open() {
        onSection(section);
        if (tabKey !== undefined) setPickedTabs((picked) => ({ ...picked, [section.key]: tabKey }));
        setVisit((last) => last + 1);
      },
    }),
    [tabName, tabKey, section, onSection],
  );

  const close = useCallback(() => {
    // `onClose` runs only if the promise gives a truthy answer. Otherwise the dialog stays open
    // with its drafts.
    void drafts.confirmLeave().then((mayLeave) => mayLeave && onClose());
  }, [drafts, onClose]);
  const openSection = useCallback(
    (key: string) => {
      // If no section is found for the key, the current one stays open.
      const next = sectionToOpen(key);
      if (next) onSection(next);
    },
    [onSection],
  );
  // What `onSettingsPath` returns serves as the cleanup of the effect.
  useEffect(
    () =>
      onSettingsPath(({ section: key, tab: inner }) => {
        openSection(key);
        if (inner !== undefined) setPickedTabs((picked) => ({ ...picked, [key]: inner }));
      }),
    [openSection],
  );
  return (
    <DraftContext value={drafts}>
      <Modal open size="xl" title="Settings" className="h-[min(85vh,60rem)] min-h-[62vh]" onClose={close}>
        <div ref={content} className="flex flex-col gap-5 sm:flex-row sm:items-start sm:gap-6 lg:gap-10">
          <SectionList current={section.key} onOpen={openSection} />
          <div className="w-full min-w-0 flex-1">
            {hasFirstSteps && section.key !== FIRST_STEPS && (
              <Button
                type="button"
                variant="ghost"
                size="sm"
                title="Back to the first steps"
                className="mb-1 -ml-2.5"
                onClick={() => openSection(FIRST_STEPS)}
              >
                <Icon name="chevron-left" className="size-3" /> Back
              </Button>
            )}
            <h3 className="text-title">{section.label}</h3>
            {section.hint && <p className="note-width mt-0.5 text-muted">{section.hint}</p>}
            {tab && tabs.length > 1 && (
              <Tabs
                tabs={tabs}
                active={tab.key}
                onChange={(key) => setPickedTabs({ ...pickedTabs, [section.key]: key })}
                className="mt-3"
              />
            )}
            {tab && (
              // The padding prevents the scroll container from cutting off focus rings.
              <div
                key={`${shownTab} ${visit}`}
                className={classNames("-mx-1 px-1 pt-5 pb-2", !tab.sticky && "overflow-x-auto")}
              >
                <DraftSectionContext value={draftSection}>
                  <TabBodies tab={tab} close={close} />
                </DraftSectionContext>
              </div>
            )}
          </div>
        </div>
      </Modal>
    </DraftContext>
  );
}

/**
 * Renders the sections as a select and as a list, and CSS hides one of them by width. In a hidden
 * section such as "gettingStarted", no entry of the list is marked as current.
 */
function SectionList({ current, onOpen }: { current: string; onOpen: (key: string) => void }) {
  const version = rpc.config.version.useQuery(undefined, { staleTime: Number.POSITIVE_INFINITY }).data;
  return (
    <>
      {/* On a phone, the sections are in a select, because there is no room for a list next to the settings. */}
      <div className="w-full sm:hidden">
        <Select aria-label="Settings section" value={current} onChange={({ target }) => onOpen(target.value)}>
          {optionsOf(settingsSections.map(({ key, label }) => ({ value: key, label })))}
        </Select>
      </div>
      <nav
        aria-label="Settings sections"
        className="sticky top-0 hidden w-36 shrink-0 flex-col gap-0.5 sm:flex lg:w-44"
      >
        {settingsSections.map(({ key, label }) => (
          <button
            key={key}
            type="button"
            aria-current={key === current ? "page" : undefined}
            onClick={() => onOpen(key)}
            className={classNames(
              "focus-inset flex h-8 items-center rounded-control px-2.5 text-left transition-colors",
              key === current
                ? "bg-accent-soft font-medium text-ink"
                : "text-muted hover:bg-surface-2 hover:text-ink",
            )}
          >
            <span className="truncate">{label}</span>
          </button>
        ))}
        <p className="digits mt-3 px-2.5 text-label text-faint">{version ? `v${version.version}` : "—"}</p>
      </nav>
    </>
  );
}

/**
 * Returns what the user may see in the section "brain". If the team cloud doesn't answer, uses its last answer. Without
 * one, allows all tabs, because they explain the problem themselves.
 */
function useSettingsRights(section: string): SettingsRights {
  // The other sections don't need these rights, so both queries are switched off there.
  const enabled = section === "brain";
  const loads = rpc.brainLoad.list.useQuery(undefined, { ...cloudRead, enabled });
  const access = rpc.brainLog.access.useQuery(undefined, { ...cloudRead, enabled, staleTime: 60_000 });
  const areLoadsUnknown = useReadFailure(loads) !== null;
  const isAccessUnknown = useReadFailure(access) !== null;
  // `??` lets a known `false` stand, even if a later read fails. Without data, a failed read gives
  // `true`. With neither data nor a failure, the right is `false`.
  return {
    hasClientBrains: loads.data?.enabled ?? areLoadsUnknown,
    isBrainAdmin: access.data?.isAdmin ?? isAccessUnknown,
  };
}
