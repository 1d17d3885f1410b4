/*
 * Lists drafts, sources, cards and exports from the user's items in a side rail. `Resources` polls
 * the items, `ResourceList` derives the resources and groups them by kind, and `ResourceLine`
 * draws each as a link or a button. A resource with an address opens as a link, while the others
 * go through `open`, which picks the action from the fields that are set.
 */
import { memo, useMemo } from "react";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { COWORK_POLL_MS, type CoworkItem, useCoworkItems } from "../../shell/cowork/cowork-items.js";
import { ReadState } from "../../shell/read-state.js";
import { downloadRunFile } from "../session/rail/run-files.js";
import { SideRail } from "../side-rail.js";
import { collectResources, type Resource, resourceKinds } from "./collect-resources.js";
import { exportAgain } from "./export-again.js";

interface ResourcesRailProps {
  /** Must not change between renders, otherwise the whole list renders again. */
  onOpen: (item: CoworkItem) => void;
}

/** Lists what all items have made or link to. */
export function ResourcesRail({ onOpen }: ResourcesRailProps) {
  return (
    <SideRail
      side="right"
      storageKey="voxbury:coworkerRightCollapsed"
      title="Resources"
      icon={<Icon name="paperclip" />}
      dataHelp="cowork#resources"
    >
      <Resources onOpen={onOpen} />
    </SideRail>
  );
}

function Resources({ onOpen }: ResourcesRailProps) {
  const query = useCoworkItems({ pollMs: COWORK_POLL_MS });
  return (
    <ReadState query={query} waiting="Loading…">
      {(items) => <ResourceList items={items} onOpen={onOpen} />}
    </ReadState>
  );
}

/**
 * Polling renders the parent again, but `memo` skips this list as long as `items` and `onOpen` are
 * the same references.
 */
const ResourceList = memo(function ResourceList({
  items,
  onOpen,
}: ResourcesRailProps & { items: readonly CoworkItem[] }) {
  const resources = useMemo(() => collectResources(items), [items]);
  if (resources.length === 0) return <p className="text-muted">No resources yet.</p>;
  // Tries the most direct way first: download the run's own file, then export again from the
  // item's content, and otherwise open the item. A card has neither `file` nor `exportKind`, so it
  // opens its item.
  const open = ({ itemId, exportKind, file }: Resource) => {
    if (file) return void downloadRunFile(file.card, file.path);
    // A resource holds only the id of its item, so the item is looked up on press. If it isn't
    // found, nothing happens.
    const item = items.find(({ id }) => id === itemId);
    if (!item) return;
    if (exportKind) void exportAgain(item, exportKind);
    else onOpen(item);
  };
  return resourceKinds.map(({ kind, heading, icon }) => {
    // Filtering inside the loop over `resourceKinds` makes that array decide the order of the
    // sections. Kinds without resources get no heading.
    const ofKind = resources.filter((resource) => resource.kind === kind);
    if (ofKind.length === 0) return null;
    return (
      <section key={kind} aria-label={heading} className="mb-3">
        <h3 className="py-1.5 text-label font-medium text-muted">{heading}</h3>
        <ul>
          {ofKind.map((resource) => (
            <li key={resource.id} className="[contain-intrinsic-size:auto_1.75rem] [content-visibility:auto]">
              <ResourceLine resource={resource} icon={icon} onPress={() => open(resource)} />
            </li>
          ))}
        </ul>
      </section>
    );
  });
});

interface ResourceLineProps {
  resource: Resource;
  icon: IconName;
  onPress: () => void;
}

const lineClasses =
  "focus-inset -mx-1.5 flex min-h-7 w-[calc(100%+0.75rem)] items-center gap-2 rounded-control px-1.5 text-left transition-colors hover:bg-surface-2";

/**
 * `onPress` matters only without an `href`. With one, the line is either an external link or, for
 * other schemes, plain text with the address as its tooltip.
 */
function ResourceLine({ resource: { label, href }, icon, onPress }: ResourceLineProps) {
  const content = (
    <>
      <Icon name={icon} className="size-3.5 shrink-0 text-muted" />
      <span className="min-w-0 truncate">{label}</span>
    </>
  );
  // An agent found this address, so only link to it if it is a web address.
  if (href && !isWebAddress(href)) {
    return (
      <span title={href} className="flex min-h-7 items-center gap-2 text-muted">
        {content}
      </span>
    );
  }
  return href ? (
    <ExternalLink href={href} title={label} className={lineClasses}>
      {content}
    </ExternalLink>
  ) : (
    <button type="button" title={label} onClick={onPress} className={lineClasses}>
      {content}
    </button>
  );
}

function isWebAddress(text: string): boolean {
  return /^https?:\/\//i.test(text);
}
