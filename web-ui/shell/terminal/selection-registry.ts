type CopyListener = (text: string) => void;

const listeners = new Map<string, CopyListener>();

/**
 * Registers the listener for what is copied or selected in a terminal. Each terminal has only one, so this replaces an
 * earlier listener.
 */
export function registerTerminalSelection(terminalId: string, listener: CopyListener): void {
  listeners.set(terminalId, listener);
}

export function unregisterTerminalSelection(terminalId: string): void {
  listeners.delete(terminalId);
}

export function notifyTerminalCopy(terminalId: string, text: string): void {
  listeners.get(terminalId)?.(text);
}
