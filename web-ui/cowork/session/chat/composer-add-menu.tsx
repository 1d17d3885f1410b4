/*
 * Draws the button that opens a menu for the reply, with a root page and three pages below it.
 * `page` is the whole state of the menu: null means closed, and otherwise it names the page on
 * screen. Two helpers make the rows: `lead` switches to another page, and `last` closes the menu
 * and then acts. Such an action either opens the file chooser, whose files end up as paths in the
 * reply, or sends a slash command to the card's agent.
 */
import { memo, type RefObject, useRef, useState } from "react";
import { claudeModelOptions, modelLabel } from "../../../../common/claude-models.js";
import { classNames } from "../../../kit/class-names.js";
import { type MenuItem, MenuRows } from "../../../kit/dropdown-menu.js";
import { FloatingPanel } from "../../../kit/floating-panel.js";
import { Icon, type IconName } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { returnFocus } from "../../../kit/layer.js";
import { Spinner } from "../../../kit/loading.js";
import { EFFORT_LEVELS, effortCommand, modelCommand, SLASH_COMMANDS } from "./agent-commands.js";
import { attachFiles, useIsAttaching } from "./attach-files.js";
import { type CardOf, sendToAgent } from "./replies.js";
import { saveModel } from "./save-model.js";

type Page = "root" | "model" | "effort" | "commands";

interface ComposerAddMenuProps {
  /**
   * Has to be the same object from one render to the next. `memo` compares props by identity, so a
   * new object each time would render the menu again.
   */
  card: CardOf;
  /** The card's model. Empty if the agent uses its default. */
  model: string;
  /** The reply's text field, which gets the paths of uploaded files. */
  field: RefObject<HTMLTextAreaElement | null>;
  disabled: boolean;
}

const hint = (text: string) => <span className="font-sans text-label text-faint">{text}</span>;
const mark = (name: IconName) => <Icon name={name} />;
const CURRENT = (
  <>
    <Icon name="check" className="text-accent" />
    <span className="sr-only">in use</span>
  </>
);

/** The menu for adding files and sending commands. Typing in the field doesn't render it again. */
export const ComposerAddMenu = memo(function ComposerAddMenu(props: ComposerAddMenuProps) {
  const { card, model, field, disabled } = props;
  const button = useRef<HTMLButtonElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [page, setPage] = useState<Page | null>(null);
  const isAttaching = useIsAttaching(card.cardId);

  /** Returns a row that closes the menu when the user chooses it. */
  const last = (item: Omit<MenuItem, "onSelect">, onSelect: () => void): MenuItem => ({
    ...item,
    // The action runs after the focus is back on the button and the menu is set to close, so an
    // action that moves the focus itself, such as opening the file chooser, comes last.
    onSelect: () => {
      returnFocus(button);
      setPage(null);
      onSelect();
    },
  });
  // Leaves the menu open. The page is also the `key` of the rows below, so a switch mounts new
  // rows instead of reusing those of the page before.
  const lead = (to: Page, item: Omit<MenuItem, "onSelect">): MenuItem => ({
    ...item,
    onSelect: () => setPage(to),
  });
  const back = lead("root", { label: "Back", icon: mark("chevron-left") });
  // Functions instead of ready lists, so that only the rows of the page on screen are built, and
  // none while the menu is closed.
  const pages: Record<Page, () => MenuItem[]> = {
    root: () => [
      last({ label: "Add files or images", icon: mark("paperclip") }, () => chooser.current?.click()),
      lead("model", {
        label: "Model",
        icon: mark("sparkles"),
        badge: hint(model ? modelLabel(model) : "default"),
        startsGroup: true,
      }),
      lead("effort", { label: "Effort", icon: mark("bolt"), badge: mark("chevron-right") }),
      lead("commands", { label: "Slash commands", icon: mark("list-check"), badge: mark("chevron-right") }),
    ],
    model: () => [
      back,
      ...claudeModelOptions.flatMap(({ value, label }) => {
        // A blank model value gives null, and the empty list then makes `flatMap` leave out the
        // row. The menu so offers only models that a command can select.
        const command = modelCommand(value);
        if (!command) return [];
        return last({ label, badge: value === model && CURRENT }, () => {
          // Two separate calls: one tells the running agent, the other saves the model for the
          // card. Neither waits for the other.
          void sendToAgent(card, command);
          void saveModel(card, value);
        });
      }),
    ],
    // Only the label is capitalized: "low" is shown as "Low" and sent as "/effort low". No row is
    // marked as in use, because the props don't say which effort applies.
    effort: () => [
      back,
      ...EFFORT_LEVELS.map((level) =>
        last(
          { label: level.charAt(0).toUpperCase() + level.slice(1) },
          () => void sendToAgent(card, effortCommand(level)),
        ),
      ),
    ],
    // "Back" has to stay first. The selector `button~button` on the panel matches a button that
    // follows another one, which leaves the first row out of the monospace font.
    commands: () => [
      back,
      ...SLASH_COMMANDS.map(({ command, hint: what }) =>
        last({ label: command, badge: hint(what) }, () => void sendToAgent(card, command)),
      ),
    ],
  };

  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // The files are copied into an array, because the input is cleared right after this call
          // while the uploads go on. The field is passed as a function, so that each upload finds
          // the current one.
          void attachFiles(card.cardId, [...(target.files ?? [])], () => field.current);
          // Otherwise the user couldn't choose the same file again.
          target.value = "";
        }}
      />
      <IconButton
        ref={button}
        label="Add to this message"
        aria-haspopup="menu"
        aria-expanded={page !== null}
        disabled={disabled || isAttaching}
        onClick={() => setPage(page ? null : "root")}
        className="rounded-pill"
      >
        {isAttaching ? <Spinner /> : <Icon name="plus" />}
      </IconButton>
      {page && (
        <FloatingPanel
          role="menu"
          trigger={button}
          placement="above"
          maxHeight="24rem"
          onClose={() => setPage(null)}
          // Commands are in monospace because users type them letter by letter. The "Back" row above them isn't a
          // command.
          className={classNames("min-w-72", page === "commands" && "[&_button~button]:font-mono")}
        >
          <MenuRows key={page} items={pages[page]()} onChoose={({ onSelect }) => onSelect()} />
        </FloatingPanel>
      )}
    </>
  );
});
