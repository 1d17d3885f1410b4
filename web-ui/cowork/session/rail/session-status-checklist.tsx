/*
 * Shows the agent's to-do list with a mark for the state of each line, and adds a last line when
 * the session itself waits for the user. That last line depends on `status`, not on the to-dos.
 */
import { classNames } from "../../../kit/class-names.js";
import { Icon } from "../../../kit/icon.js";
import { RailSection } from "../../rail-section.js";
import type { SessionStatus } from "../session-state.js";

type Todo = NonNullable<SessionStatus["todos"]>[number];

/**
 * Only screen readers get these words, because the mark is purely visual. A pending line has
 * neither a mark nor a word, so just its content is read.
 */
const STATE_WORDS: Record<Todo["status"], string> = {
  completed: "Done:",
  in_progress: "Under way:",
  pending: "",
};

/** The agent's own list of what it has done and still has to do. */
export function SessionStatusChecklist({ todos, status }: { todos: readonly Todo[]; status: string }) {
  return (
    <RailSection title="Status">
      <ul className="flex flex-col gap-1.5">
        {todos.map((todo, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines have no id.
          <li key={at} className="flex items-start gap-2">
            <Mark status={todo.status} />
            <span
              className={classNames("min-w-0 wrap-anywhere", todo.status === "completed" && "text-muted")}
            >
              {todo.content}
            </span>
          </li>
        ))}
        {(status === "review" || status === "waiting") && (
          <li className="pl-6 font-medium text-accent">Waiting for you</li>
        )}
      </ul>
    </RailSection>
  );
}

/**
 * The box keeps its size when it has no mark, so the text of pending lines stays aligned with the
 * others.
 */
function Mark({ status }: Pick<Todo, "status">) {
  return (
    <span className="flex h-5 w-4 shrink-0 items-center justify-center">
      {status === "completed" && <Icon name="check" className="size-3.5 text-done" />}
      {status === "in_progress" && <span className="size-2 rounded-pill bg-accent" />}
      <span className="sr-only">{STATE_WORDS[status]}</span>
    </span>
  );
}
