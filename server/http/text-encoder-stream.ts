/**
 * A faster version of Node's own class, which checks every single character in JavaScript. For an answer of 2 MB, that
 * blocks the event loop, and so the input of every terminal, for half a second. Only whole strings arrive here, so
 * characters are never split.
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
