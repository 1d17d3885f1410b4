/** Functions that a page of our own may call, as `window.<name>.<call>()`. None takes an argument. */
export interface Bridge {
  name: string;
  calls: Readonly<Record<string, () => Promise<unknown>>>;
}

export interface WindowOptions {
  width: number;
  height: number;
  bridge?: Bridge;
}

export interface DesktopWindow {
  /** Resolves when the page is there. From then on the window stays with the address's origin. */
  load(url: string): Promise<void>;
  /** Also a minimised one. */
  bringToFront(): Promise<void>;
  /**
   * Does what a click on the window's cross does: the page sends its last requests. False when its user was asked about
   * unsaved text and stays. With `isUnasked` nobody is asked.
   */
  close(options?: { isUnasked?: boolean }): Promise<boolean>;
}

/** A question or a message in a window of its own. */
export interface MessageBox {
  kind: "question" | "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The button that Enter presses. */
  defaultButton: number;
  /** The answer of whoever closes the box. */
  dismissed: number;
  /**
   * It comes by itself, while its user may be typing. So it lies in the window that it is shown over, waits until that is
   * quiet, and no button is chosen before somebody does.
   */
  isUnasked?: boolean;
}

/** What the platform knows to do by itself. */
export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "selectAll"
  | "reload"
  | "minimize"
  | "close";

export type MenuItem =
  { type: "separator" } | { type: "role"; role: MenuRole } | { type: "item"; label: string; click(): void };

/** A menu of the platform's own, or one with items of ours. */
export type AppMenu =
  | { role: "fileMenu" | "editMenu" | "viewMenu" | "windowMenu" }
  | { label: string; items: readonly MenuItem[] };

export interface AvailableUpdate {
  version: string;
  /** Brings it in, checks and unpacks it. Rejects with the reason why it is refused. */
  download(): Promise<void>;
}

/** Replaces an installed build by a newer one. */
export interface Updater {
  /** Null where there is nothing newer than what runs or was downloaded. */
  check(): Promise<AvailableUpdate | null>;
  /** Ends this process and starts the new build, or this one again where the new one can't be put in place. */
  quitAndInstall(): void;
}

export interface Platform {
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** What a second start of the application does, also with a minimised window. */
  bringToFront(): Promise<void>;
  /** Closes the application's windows, each as its own `close` does. False when its user stays. */
  closeWindows(options?: { isUnasked?: boolean }): Promise<boolean>;
  hasWindows(): boolean;
  /** Gives the number of the button. Over a window it lies in front of it. */
  showBox(box: MessageBox, over?: DesktopWindow | null): Promise<number>;
  /** What Alt shows over a window; null takes it away. */
  setMenu(menus: readonly AppMenu[] | null): void;
  /** Called when the last window has closed, whoever closed it. */
  onAllWindowsClosed(listener: () => void): void;
  /** Called for the menu's "Quit". */
  onQuit(listener: () => void): void;
  updater: Updater;
  /** Ends the process at once. With code 0 it puts a downloaded update in place first. */
  exit(code: number): void;
}
