/*
 * Edits a card's assignees, which are stored as one comma-separated text. The text in `value` is
 * split into names on each render and drawn as chips, and adding or removing a name passes a
 * complete new text to `onSave`. No copy of the names is kept here, so a chip changes only once a
 * new `value` comes in. The state held here is the search text, whether the list is open, and the
 * highlighted index. NameInput reports keys and focus changes, and the callbacks passed to it
 * decide what they do.
 */
import { useId, useRef, useState } from "react";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { MemberAvatar } from "../../kit/member-avatar.js";
import type { CardAssigneesFieldProps } from "../card-props.js";
import {
  isOwnName,
  joinAssigneeNames,
  splitAssigneeNames,
  suggestPeople,
  type TeamPerson,
  withAssignee,
} from "./assignee-names.js";
import { NameInput } from "./name-input.js";
import { useAssigneesOfTask, useTeamPeople } from "./use-team-people.js";

/** Shows who is responsible for a card: members of the Teamwork project, or any name that the user types. */
export function CardAssigneesField({ slug, value, teamworkTicketId, onSave }: CardAssigneesFieldProps) {
  // If `ownName` is empty, no chip or row gets the "you" badge.
  const { isLinked, isLoading, failure, people, ownName } = useTeamPeople(slug);
  useAssigneesOfTask(teamworkTicketId, value, onSave);
  const [search, setSearch] = useState("");
  const [isOpen, setOpen] = useState(false);
  /** The index of the suggestion that Enter adds. */
  const [at, setAt] = useState(0);
  const box = useRef<HTMLDivElement>(null);
  const listId = useId();

  // Repeated names are dropped here, which also lets each name serve as a chip's key. The text
  // "Ana, ana,Ben" shows the chips Ana and Ben, and adding Cid then saves "Ana, Ben, Cid".
  const names = splitAssigneeNames(value);
  const suggestions = suggestPeople(people, names, search);
  // A linked project opens the panel even without suggestions, because the loading and failure
  // texts appear in it. Without a link and without matches there is no panel, but Enter still adds
  // the typed text.
  const isListShown = isOpen && (suggestions.length > 0 || (isLinked && (isLoading || failure !== null)));
  // A new search starts at the first row again, because the old index may lie beyond the shorter
  // list. With index 5 and only two matches left, `suggestions[at]` would be undefined, and Enter
  // would add the raw text instead of a member. Typing also reopens the list after a pick has
  // closed it.
  const check = (text: string) => {
    setSearch(text);
    setAt(0);
    setOpen(true);
  };
  const close = () => setOpen(false);
  // Takes the name of a suggestion or free text. A blank or already listed name returns before
  // anything changes, so the typed text stays in the field. Typing "Ben, Cid" saves both at once,
  // and the next split turns them into two chips.
  const add = (name: string) => {
    const next = withAssignee(names, name);
    if (next === null) return;
    onSave(next);
    setSearch("");
    setAt(0);
    // The focus stays in the input, so no blur closes the list after a pick. The condition in
    // `onEnter` depends on `isOpen` being false from here on.
    close();
  };
  // An exact comparison is enough, because the name to remove comes from `names` itself. Removing
  // the only name saves an empty text.
  const remove = (name: string) => onSave(joinAssigneeNames(names.filter((other) => other !== name)));

  return (
    <Field
      label="Assignee"
      hint={
        <>
          Who's responsible for this task
          {!isLinked && (
            <span className="block">
              Link this project to Teamwork in its own settings to pick from members.
            </span>
          )}
        </>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only widens the place to press for the input inside. */}
      <div
        ref={box}
        onMouseDown={(event) => {
          // Presses on the chips and the input bubble up to here as well. Only a press on the
          // box's own surface is handled, so those elements keep their normal behaviour.
          if (event.target !== event.currentTarget) return;
          // Without this, the browser's default action for the press would take the focus away
          // again after the next line has set it.
          event.preventDefault();
          box.current?.querySelector("input")?.focus();
        }}
        className="flex min-h-8.5 flex-wrap items-center gap-1 rounded-control border border-hairline-strong bg-field p-1 transition-colors focus-within:outline-2 focus-within:outline-accent-text hover:border-muted/50"
      >
        {names.map((name) => (
          <NameChip key={name} name={name} isOwn={isOwnName(name, ownName)} onRemove={() => remove(name)} />
        ))}
        <NameInput
          value={search}
          placeholder={names.length === 0 ? "Search team members..." : ""}
          listId={isListShown ? listId : undefined}
          at={at}
          count={suggestions.length}
          onAt={setAt}
          onChange={check}
          onOpen={() => setOpen(true)}
          onLeave={close}
          onEnter={() => {
            // Ignore Enter if the list is closed and nothing is typed. Otherwise, holding down Enter would add one
            // suggestion after another.
            if (isOpen || search.trim()) add(suggestions[at]?.name ?? search);
          }}
          onRemoveLast={() => {
            // With no names left, `at(-1)` gives undefined and nothing is saved.
            const last = names.at(-1);
            if (last !== undefined) remove(last);
          }}
        />
      </div>
      {isListShown && (
        <FloatingPanel trigger={box} align="stretch" maxHeight="16rem" onClose={close}>
          {isLoading && <p className="px-2.5 py-1.5 text-muted">Loading team...</p>}
          <Failure className="px-2.5 py-1.5">{failure && `The team could not be read. ${failure}`}</Failure>
          <div id={listId} role="listbox" aria-label="Team members">
            {suggestions.map((person, index) => (
              <PersonRow
                key={person.id}
                id={`${listId}-${index}`}
                person={person}
                isOwn={isOwnName(person.name, ownName)}
                isNext={index === at}
                onPick={() => add(person.name)}
              />
            ))}
          </div>
        </FloatingPanel>
      )}
    </Field>
  );
}

interface NameChipProps {
  name: string;
  isOwn: boolean;
  onRemove: () => void;
}

function NameChip({ name, isOwn, onRemove }: NameChipProps) {
  // Used as tooltip and accessible name, because the button contains just an icon. Including the
  // name tells the buttons of several chips apart.
  const label = `Remove ${name}`;
  return (
    <span
      className={classNames(
        "flex h-6 max-w-full min-w-0 items-center gap-1.5 rounded-pill pl-0.5",
        isOwn ? "bg-accent-soft" : "bg-elev",
      )}
    >
      <MemberAvatar name={name} size="sm" />
      <span title={name} className="min-w-0 truncate">
        {name}
      </span>
      {isOwn && <Badge tone="accent">you</Badge>}
      <button
        type="button"
        title={label}
        aria-label={label}
        onClick={onRemove}
        className="focus-inset flex size-6 shrink-0 items-center justify-center rounded-pill text-muted hover:text-ink"
      >
        <Icon name="close" className="size-2.5" />
      </button>
    </span>
  );
}

interface PersonRowProps {
  /**
   * Has to be the list's id, a hyphen and the row's index, because NameInput builds
   * `aria-activedescendant` in the same form. Otherwise screen readers could not find the
   * highlighted row.
   */
  id: string;
  person: TeamPerson;
  isOwn: boolean;
  /**
   * True if the row's index equals `at`. It sets both the highlight and `aria-selected`.
   */
  isNext: boolean;
  onPick: () => void;
}

function PersonRow({ id, person: { name, email }, isOwn, isNext, onPick }: PersonRowProps) {
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the input keeps the focus, and names the row that is next.
    <div
      id={id}
      role="option"
      aria-selected={isNext}
      title={name}
      onMouseDown={(event) => {
        // Keeps the focus in the input. Otherwise the press would blur it, and `onLeave` would
        // close the list.
        event.preventDefault();
        onPick();
      }}
      className={classNames(
        "flex min-h-8 cursor-pointer items-center gap-2 rounded-control px-2.5 transition-colors hover:bg-surface-2",
        isNext && "bg-surface-2",
      )}
    >
      <span className="min-w-0 truncate">{name}</span>
      {isOwn && <Badge tone="accent">you</Badge>}
      {email && <span className="ml-auto min-w-0 truncate pl-3 text-label text-faint">{email}</span>}
    </div>
  );
}
