import { Fragment, type ReactNode, useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

interface AskedDialog {
  id: number;
  element: ReactNode;
}

let lastId = 0;
let dialogs: readonly AskedDialog[] = [];
const listeners = new Listeners();

/**
 * Shows a dialog that belongs to no screen, and waits for the answer. For questions that follow a long call, when the
 * user may be on any screen.
 *
 * `const isTaken = await askInDialog<boolean>((answer) => <TakeOverDialog onResolved={() => answer(true)} … />);`
 */
export function askInDialog<Answer>(draw: (answer: (value: Answer) => void) => ReactNode): Promise<Answer> {
  return new Promise((resolve) => {
    lastId += 1;
    const id = lastId;
    const element = draw((value) => {
      replaceDialogs(dialogs.filter((other) => other.id !== id));
      resolve(value);
    });
    replaceDialogs([...dialogs, { id, element }]);
  });
}

/** Shows the dialogs one after another. Must be mounted only once. */
export function PageDialogHost() {
  const dialog = useSyncExternalStore(listeners.add, () => dialogs[0]);
  return dialog ? <Fragment key={dialog.id}>{dialog.element}</Fragment> : null;
}

function replaceDialogs(next: readonly AskedDialog[]): void {
  dialogs = next;
  listeners.tell();
}
