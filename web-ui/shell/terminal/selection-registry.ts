type CopyListener = (text: string) => void;

const listeners = new Map<string, CopyListener>();

/** Hears what is copied or selected in a terminal. One for each terminal: a later one takes its place. */
export function registerTerminalSelection(terminalId: string, listener: CopyListener): void {
  listeners.set(terminalId, listener);
}

export function unregisterTerminalSelection(terminalId: string): void {
  listeners.delete(terminalId);
}

export function notifyTerminalCopy(terminalId: string, text: string): void {
  listeners.get(terminalId)?.(text);
}
