/*
 * Shows one chip of the library as a row, with the actions that the user's rights allow. Moving
 * and editing are left to the parent, while the other actions call the server from here. Enabling,
 * removing and setting a verdict go through changeRegistry, and an offer refreshes the registry
 * itself after its dialog. Buttons that are busy or at their end are marked with aria-disabled
 * instead of being disabled, so their handlers still run and have to deal with the press.
 */
import { useRef, useState } from "react";
import { Badge, MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog, promptDialog } from "../../kit/dialog-queue.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { findUnsentText, forgetSentText, keepUnsentText } from "../../shell/unsent-text.js";
import { changeRegistry, refreshRegistry } from "./change-registry.js";
import type { LibraryChip } from "./read-chip.js";

interface ChipRowProps {
  chip: LibraryChip;
  /**
   * Only decides about the button that enables or disables the chip for the organization. The
   * other actions depend on canManage.
   */
  isAdmin: boolean;
  canManage: boolean;
  isFirst: boolean;
  isLast: boolean;
  onMove: (id: string, by: 1 | -1) => void;
  onEdit: () => void;
}

export function ChipRow({ chip, isAdmin, canManage, isFirst, isLast, onMove, onEdit }: ChipRowProps) {
  const { id, label, groupId, description, sourceRepo, orgId } = chip;
  // Only an explicit false counts as disabled. A chip without the value is shown as enabled.
  const isDisabled = chip.enabled === false;
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-card border border-hairline bg-surface-1 px-3 py-2.5">
      <div className="flex min-w-0 flex-1 basis-80 items-center gap-4">
        <span className="flex shrink-0 flex-col">
          <Arrow label="Move up" isAtEnd={isFirst} isDisabled={!canManage} onPress={() => onMove(id, -1)} />
          <Arrow label="Move down" isAtEnd={isLast} isDisabled={!canManage} onPress={() => onMove(id, 1)} />
        </span>
        <div className={classNames("flex min-w-0 flex-1 flex-col", isDisabled && "opacity-60")}>
          <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <span className="min-w-0 font-medium wrap-anywhere">{label}</span>
            <MonoText className="wrap-anywhere">{id}</MonoText>
            {groupId && <Badge>{groupId}</Badge>}
            {orgId === null && <Badge tone="accent">Every organization</Badge>}
            {isDisabled && <Badge tone="warn">Disabled</Badge>}
          </p>
          {description && (
            <p title={description} className="truncate text-muted">
              {description}
            </p>
          )}
          {sourceRepo && <p className="truncate text-label text-faint">from {sourceRepo}</p>}
        </div>
      </div>
      <div className="flex flex-wrap items-center gap-2">
        {isAdmin && <EnabledButton id={id} isDisabled={isDisabled} />}
        {canManage && (
          <>
            <VerdictSelect chip={chip} />
            <Button type="button" size="sm" onClick={onEdit}>
              Edit
            </Button>
            {orgId && <OfferButton chip={chip} />}
            <RemoveButton chip={chip} />
          </>
        )}
      </div>
    </li>
  );
}

interface ArrowProps {
  label: "Move up" | "Move down";
  /** Whether the row can't move further. The button isn't disabled then, because it would lose the keyboard focus. */
  isAtEnd: boolean;
  isDisabled: boolean;
  onPress: () => void;
}

/**
 * A press at the end still calls onPress, since aria-disabled doesn't stop clicks. The handler
 * must accept such a move, for which reorderWithin returns null.
 */
function Arrow({ label, isAtEnd, isDisabled, onPress }: ArrowProps) {
  return (
    <IconButton
      label={label}
      size="xs"
      disabled={isDisabled}
      aria-disabled={isAtEnd}
      className={isAtEnd ? "opacity-50" : undefined}
      onClick={onPress}
    >
      <Icon name={label === "Move up" ? "chevron-up" : "chevron-down"} className="size-3" />
    </IconButton>
  );
}

/**
 * Returns a function that makes one change at a time, and the properties of its button. The button isn't disabled
 * during a change, because it would lose the keyboard focus.
 */
function useOneChange() {
  const [isBusy, setBusy] = useState(false);
  const run = async (change: () => Promise<unknown>) => {
    // A press during a change is ignored, not queued. This is the guard that counts, because
    // aria-disabled only tells assistive technology about the state.
    if (isBusy) return;
    setBusy(true);
    await changeRegistry(change);
    setBusy(false);
  };
  return { run, control: { "aria-disabled": isBusy, className: isBusy ? "opacity-50" : undefined } };
}

function EnabledButton({ id, isDisabled }: { id: string; isDisabled: boolean }) {
  const { run, control } = useOneChange();
  // Sends the opposite of the current state: a disabled chip has isDisabled true, which becomes
  // enabled: true.
  const change = () =>
    run(() => server.capabilities.setEnabled.mutate({ id, enabled: isDisabled, level: "org" }, longCall));
  return (
    <Button type="button" variant="ghost" size="sm" {...control} onClick={() => void change()}>
      {isDisabled ? "Enable" : "Disable"}
    </Button>
  );
}

/** Offers the chip to every organization. The users who maintain the shared chips decide about it. */
function OfferButton({ chip: { id, label } }: { chip: LibraryChip }) {
  // The id in the key keeps the unsent note of one chip from turning up in the dialog of another.
  const textKey = `chip-share:${id}`;
  const offer = async () => {
    const note = await promptDialog(`Offer "${label}" to every organization? Say what it is good for.`, {
      title: "Offer to everyone",
      confirmLabel: "Offer",
      initialValue: findUnsentText(textKey),
      // Keeps the note before the request and forgets it after. If the request fails, the last
      // line isn't reached, and the text is there as the initial value when the dialog is opened
      // again.
      async tryAnswer(text) {
        keepUnsentText(textKey, text);
        await server.capabilities.requestShare.mutate({ id, note: text }, longCall);
        forgetSentText(textKey, text);
      },
    });
    // Without a note there is no offer to announce, and nothing in the registry to refresh.
    if (note === null) return;
    showToast(`"${label}" is offered. Until it is accepted, only your organization has it.`, "success");
    await refreshRegistry();
  };
  return (
    <Button type="button" variant="ghost" size="sm" onClick={() => void offer()}>
      Offer to everyone
    </Button>
  );
}

function RemoveButton({ chip: { id, label } }: { chip: LibraryChip }) {
  const { run, control } = useOneChange();
  // Takes the element instead of the event, because React clears currentTarget after the handler,
  // and this function goes on after waiting for the dialog.
  const remove = async (button: HTMLElement) => {
    const question = `Remove "${label}"? It disappears from every picker and stops syncing to machines. It is not destroyed: the content and history stay in the registry.`;
    if (!(await confirmDialog(question, { title: "Remove chip", confirmLabel: "Remove", danger: true })))
      return;
    // Made after the confirmation but before the removal, while the button is still in its row.
    const keepFocus = rowFocusKeeper(button);
    await run(() => server.capabilities.setDeleted.mutate({ id, deleted: true }, longCall));
    // Waits for the next frame, so that the list can render without the row before the focus is
    // moved.
    requestAnimationFrame(keepFocus);
  };
  return (
    <IconButton
      label={`Remove ${label}`}
      size="sm"
      {...control}
      onClick={({ currentTarget }) => void remove(currentTarget)}
    >
      <Icon name="trash" />
    </IconButton>
  );
}

/**
 * Taken from the server's input type, so a verdict that the server doesn't accept fails the type
 * check here.
 */
type Verdict = RpcInputs["capabilities"]["setReview"]["verdict"];

/**
 * Null has no entry, because the select shows it as the separate option "Not reviewed" with an
 * empty value.
 */
const VERDICTS: { value: Exclude<Verdict, null>; label: string }[] = [
  { value: "keep", label: "Keep" },
  { value: "improve", label: "Improve" },
  { value: "remove", label: "Remove" },
];

function VerdictSelect({ chip: { id, label, reviewVerdict } }: { chip: LibraryChip }) {
  // The option to show while its save is under way. Null means that the registry's verdict is
  // shown. An empty string is a real choice here, which is why the select uses ?? and not ||.
  const [chosen, setChosen] = useState<string | null>(null);
  /**
   * The last save. The next save waits for it, because the arrow keys select one option after the other, and the
   * registry must end up with the last option.
   */
  const lastSave = useRef<Promise<unknown>>(Promise.resolve());
  const choose = (value: string) => {
    setChosen(value);
    // The empty value matches no entry and becomes null, which clears the verdict.
    const verdict = VERDICTS.find((option) => option.value === value)?.value ?? null;
    lastSave.current = lastSave.current.then(async () => {
      await changeRegistry(() => server.capabilities.setReview.mutate({ id, verdict }, longCall));
      // Goes back to the registry's verdict only if no other option was chosen meanwhile. After
      // "keep" and then "improve", the end of the first save finds "improve" and leaves it, and
      // the end of the second resets it to null.
      setChosen((current) => (current === value ? null : current));
    });
  };
  return (
    <span className="w-36">
      <Select
        aria-label={`Review verdict for ${label}`}
        value={chosen ?? reviewVerdict ?? ""}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">Not reviewed</option>
        {optionsOf(VERDICTS)}
      </Select>
    </span>
  );
}
