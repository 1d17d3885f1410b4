/*
 * Offers the possible owners of a card and reports the choice through `onPick`, without saving
 * anything itself. The first view depends on two queries, for the user's own Teamwork account and
 * for the project's members. If either has no data, its button or list is left out, so a name can
 * still be typed. "Type a name…" sets `isTyping`, which puts `TypedName` in place of that view
 * until the user goes back.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { MemberAvatar } from "../../kit/member-avatar.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";

/**
 * Five minutes. If the picker opens again within that time, it shows the cached answers without
 * reading them again.
 */
const FRESH_MS = 300_000;

export interface AssigneePick {
  /** The user's id at Teamwork. Missing for a name that was typed. */
  userId?: number;
  name: string;
}

export interface AssigneePickerProps {
  /**
   * Only the name is used, as the first text when the user types. The list doesn't mark this
   * person.
   */
  initial?: AssigneePick | null;
  teamworkProjectId?: number | null;
  onPick: (pick: AssigneePick) => void;
  onCancel?: () => void;
}

/** Lets the user select the owner of a card: themselves, a member of the Teamwork project, or anybody by name. */
export function AssigneePicker({ initial, teamworkProjectId, onPick, onCancel }: AssigneePickerProps) {
  const [isTyping, setTyping] = useState(false);
  const me = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS }).data;
  // Without a Teamwork project, `skipToken` keeps the query from running, and the list stays
  // empty. An id of 0 counts as no project too. `retry: false` shows a failure after the first
  // attempt instead of after several.
  const team = rpc.teamwork.listProjectUsers.useQuery(
    teamworkProjectId ? { projectId: teamworkProjectId } : skipToken,
    { staleTime: FRESH_MS, retry: false },
  );
  const failure = useReadFailure(team);
  // This return must stay below the hooks, because React needs the same hooks in the same order on
  // each render.
  if (isTyping) {
    return (
      <TypedName
        initial={initial?.name ?? ""}
        onSet={(name) => onPick({ name })}
        onBack={() => setTyping(false)}
      />
    );
  }
  // The user has a button of their own, so the list leaves them out. Until `me` has been read,
  // nobody is filtered out and the user appears among the members.
  const others = (team.data ?? []).filter(({ id }) => id !== me?.id);
  return (
    <div className="flex flex-col items-start gap-2">
      {me && (
        <Button type="button" size="sm" onClick={() => onPick({ userId: me.id, name: me.name })}>
          {`Me (${me.name})`}
        </Button>
      )}
      {others.length > 0 && (
        <ul className="max-h-48 w-full overflow-y-auto rounded-control border border-hairline p-1">
          {others.map(({ id, name }) => (
            <li key={id}>
              <button
                type="button"
                title={name}
                onClick={() => onPick({ userId: id, name })}
                className="focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2"
              >
                <MemberAvatar name={name} size="xs" />
                <span className="truncate">{name}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
      <Failure className="text-label">{failure && `The team could not be read. ${failure}`}</Failure>
      <div className="flex items-center gap-2">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="border border-dashed border-hairline-strong"
          onClick={() => setTyping(true)}
        >
          <Icon name="write" />
          Type a name…
        </Button>
        {onCancel && (
          <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </div>
  );
}

interface TypedNameProps {
  initial: string;
  onSet: (name: string) => void;
  onBack: () => void;
}

function TypedName({ initial, onSet, onBack }: TypedNameProps) {
  // Kept only while this view is mounted: "Back" discards the text, and the next time starts from
  // `initial` again.
  const [text, setText] = useState(initial);
  // Both ways to confirm use the trimmed name: " Ada " is set as "Ada". Mere spaces give an empty
  // name, which disables "Set" and makes Enter do nothing.
  const name = text.trim();
  return (
    <div className="flex items-center gap-2">
      <Input
        autoFocus
        value={text}
        placeholder="Ada Lovelace"
        aria-label="Name"
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // With an input method, Enter may only accept the characters being composed, and must
          // not submit an unfinished name.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          // Keeps Enter from also submitting a form around the field, even if the name is empty.
          event.preventDefault();
          if (name) onSet(name);
        }}
      />
      <Button type="button" size="sm" disabled={!name} onClick={() => onSet(name)}>
        Set
      </Button>
      <Button type="button" variant="ghost" size="sm" onClick={onBack}>
        Back
      </Button>
    </div>
  );
}
