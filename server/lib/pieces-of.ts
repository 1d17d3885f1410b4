/**
 * Converts a download that passes its pieces to a function into an iterator. Ends the download if the caller stops
 * reading.
 */
export async function* piecesOf(
  download: (take: (piece: Uint8Array) => Promise<void>, signal: AbortSignal) => Promise<unknown>,
): AsyncGenerator<Uint8Array> {
  const ending = new AbortController();
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const writer = writable.getWriter();
  const passing = download((piece) => writer.write(piece), ending.signal).then(
    () => writer.close(),
    (error: unknown) => writer.abort(error),
  );
  // If the caller has stopped reading, closing the stream fails. Ignore that.
  passing.catch(() => undefined);
  try {
    yield* readable;
  } finally {
    ending.abort();
  }
}
