/*
 * Shows the chosen addresses as removable pills in front of a text field, with a list of matching
 * contacts below. The addresses belong to the parent: each change passes a complete new list to
 * `onChange`, and only the typed text and the open state are kept here. Typed text becomes an
 * address through a key, a click on a suggestion or leaving the field. Focusing the field opens
 * the list, so code that focuses it without wanting the list has to close it afterwards.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { useFieldControl } from "../../kit/field-control.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { addressToAdd, suggestContacts, withRecipient } from "./recipients.js";

const FRESH_MS = 5 * 60_000;

interface RecipientsInputProps {
  value: readonly string[];
  /** Whether the field takes the focus when it appears. */
  takesFocus?: boolean;
  onChange: (value: string[]) => void;
}

/** A field for addresses, which suggests the user's contacts. */
export function RecipientsInput({ value, takesFocus = false, onChange }: RecipientsInputProps) {
  const [typed, setTyped] = useState("");
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const control = useFieldControl({});
  // Suggestions are only a help. While the contacts load, or if they can't be read, the list is
  // empty and addresses can still be typed.
  const contacts = rpc.inbox.contacts.useQuery(undefined, { staleTime: FRESH_MS, retry: false }).data ?? [];
  const suggestions = suggestContacts(contacts, value, typed);

  useLayoutEffect(() => {
    if (!takesFocus) return;
    // Focusing the field opens the list, which would cover the rest of the form.
    field.current?.focus({ preventScroll: true });
    setOpen(false);
  }, [takesFocus]);
  const add = (address: string) => {
    // `withRecipient` lowercases the address and leaves out one that is already there. The typed
    // text is cleared in both cases.
    onChange(withRecipient(value, address));
    setTyped("");
    // Focusing the field opens the list, so close it afterwards.
    field.current?.focus();
    setOpen(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // During input method composition, Enter confirms the composed characters and must not end the
    // entry.
    if (event.nativeEvent.isComposing) return;
    // Shift+Tab is left out so that it always moves back. Tab ends an entry only if something was
    // typed; otherwise it closes the list and moves on as usual.
    const isEnd = event.key === "Enter" || event.key === "," || (event.key === "Tab" && !event.shiftKey);
    if (isEnd && typed.trim()) {
      event.preventDefault();
      // With "lee" typed and Ann Lee suggested first, this adds her address. Text with an "@" is
      // added as typed.
      add(addressToAdd(typed, suggestions));
    } else if (event.key === "Backspace" && typed === "") {
      // Works only in an empty field, where there is no character left to delete, and removes the
      // last address.
      onChange(value.slice(0, -1));
    } else if (event.key === "ArrowDown" && isOpen) {
      event.preventDefault();
      // The rows have a `tabIndex` of -1, so this key is the way from the field into the list.
      document.querySelector<HTMLElement>("[data-contacts] [data-row]")?.focus();
    } else if (event.key === "Tab") setOpen(false);
  };
  return (
    <div
      ref={box}
      className="flex min-h-8.5 w-full flex-wrap items-center gap-1 rounded-control border border-hairline-strong bg-field p-1 focus-within:outline-2 focus-within:outline-accent"
    >
      {value.map((address) => (
        <span
          key={address}
          className="inline-flex max-w-full items-center gap-0.5 rounded-pill bg-accent-soft py-0.5 pr-0.5 pl-2.5 text-label"
        >
          <span className="min-w-0 truncate" title={address}>
            {address}
          </span>
          <button
            type="button"
            aria-label={`Remove ${address}`}
            title={`Remove ${address}`}
            onClick={() => {
              onChange(value.filter((other) => other !== address));
              // The clicked button disappears together with its address, so the focus would
              // otherwise be lost.
              field.current?.focus();
            }}
            className="flex size-5 shrink-0 items-center justify-center rounded-pill text-muted hover:text-ink"
          >
            <Icon name="close" className="size-3" />
          </button>
        </span>
      ))}
      <input
        {...control}
        ref={field}
        value={typed}
        autoComplete="off"
        placeholder={value.length === 0 ? "Search a name, or type an address" : undefined}
        onFocus={() => setOpen(true)}
        onChange={(event) => {
          setTyped(event.target.value);
          // The list may have been closed after the last choice while the field kept the focus, so
          // typing has to open it again.
          setOpen(true);
        }}
        onKeyDown={onKeyDown}
        onBlur={({ relatedTarget }) => {
          // Adds a complete address that the user typed without confirming it. They surely don't want to leave it out.
          if (!typed.includes("@") || relatedTarget?.closest("[data-contacts]")) return;
          // Not reached when the focus moves into the suggestions, because the click there adds
          // the contact and the unfinished text would become a second recipient.
          onChange(withRecipient(value, typed));
          setTyped("");
        }}
        className="h-6.5 min-w-40 flex-1 bg-transparent px-1.5 text-body outline-none placeholder:text-faint"
      />
      {isOpen && suggestions.length > 0 && (
        <FloatingPanel
          trigger={box}
          align="stretch"
          maxHeight="18rem"
          data-contacts=""
          onClose={() => setOpen(false)}
        >
          {suggestions.map(({ email, name }) => (
            <button
              key={email}
              type="button"
              data-row=""
              tabIndex={-1}
              onClick={() => add(email)}
              className="focus-inset block min-h-8 w-full rounded-control px-2.5 py-1.5 text-left hover:bg-surface-2 focus:bg-surface-2"
            >
              <span className="block truncate">{name ?? email}</span>
              {name && <span className="block truncate text-label text-faint">{email}</span>}
            </button>
          ))}
        </FloatingPanel>
      )}
    </div>
  );
}
