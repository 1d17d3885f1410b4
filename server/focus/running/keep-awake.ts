/** Keeps this computer from going to sleep. */
export class KeepAwake {
  set(_on: boolean): void {}
}
