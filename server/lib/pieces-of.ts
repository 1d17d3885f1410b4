/** What a download hands over piece by piece, for somebody who fetches it so. Ends the download when they stop. */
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
  // A reader who has stopped hears of no failure.
  passing.catch(() => undefined);
  try {
    yield* readable;
  } finally {
    ending.abort();
  }
}
