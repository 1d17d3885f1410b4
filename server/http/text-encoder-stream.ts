/**
 * Node's own one looks at every single character in JavaScript: for an answer of 2 MB it stops the event loop, and with
 * it the keys of every terminal, for half a second. Whole strings come in here, so no character is ever cut in two.
 */
class QuickTextEncoderStream
  extends TransformStream<string, Uint8Array<ArrayBuffer>>
  implements TextEncoderStream
{
  readonly encoding = "utf-8";

  constructor() {
    const encoder = new TextEncoder();
    super({ transform: (text, controller) => controller.enqueue(encoder.encode(text)) });
  }
}

/** For the procedures' library, which takes the global one. */
export function speedUpTextEncoding(): void {
  globalThis.TextEncoderStream = QuickTextEncoderStream;
}
