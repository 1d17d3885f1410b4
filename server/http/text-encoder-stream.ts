/**
 * Node's own class checks every single character in JavaScript. For an answer of 2 MB, this blocks the event loop, and
 * so the input of every terminal, for half a second. Only whole strings arrive here, so no character is ever split.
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

/** Replaces the global class, because the library for procedures uses that one. */
export function speedUpTextEncoding(): void {
  globalThis.TextEncoderStream = QuickTextEncoderStream;
}
