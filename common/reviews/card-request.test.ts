import { expect, it } from "vitest";
import {
  type CardRequest,
  cardRequest,
  reviewNotes,
  threadNotes,
  withWrittenNotes,
  writtenNotes,
} from "./card-request.js";

const threads = { projectSlug: "shop", clientSlug: "bell", designCardId: "d1", version: 2 };
const designLink = { designCardId: "d1", version: 2, pageUrl: "/" };

it.each<[string, string | undefined, CardRequest | null]>([
  [
    "of threads",
    threadNotes({ ...threads, threadIds: ["a", "b"] }),
    { id: "a", threadIds: ["a", "b"], isReview: false },
  ],
  [
    "of a whole review, with words behind it",
    `${reviewNotes({ id: "f", threadIds: ["a"], designLink })}\n\n**Claude:** Done`,
    { id: "f", threadIds: ["a"], isReview: true },
  ],
  [
    "of one thread, as older cards have it",
    '{"reviewThread":{"threadId":"a"}}',
    { id: "a", threadIds: ["a"], isReview: false },
  ],
  ["of a review without threads", '{"feedbackId":"f"}', { id: "f", threadIds: [], isReview: true }],
  [
    "in a damaged list",
    '{"feedbackId":"f","reviewThreadIds":["a","",1,"b"]}',
    { id: "f", threadIds: ["a", "b"], isReview: true },
  ],
  ["of nobody", "Call the client", null],
  ["of a card without notes", undefined, null],
])("reads the request %s", (_, notes, request) => {
  expect(cardRequest({ notes })).toEqual(request);
});

it("keeps the request while the user writes notes, and shows only what the user has written", () => {
  const request = reviewNotes({ id: "r1", threadIds: ["t1"] });
  let notes = request;
  for (const written of ["C", "\nCall Anna", "Call\n\nAnna ", "", " "]) {
    notes = withWrittenNotes(notes, written);
    expect(writtenNotes(notes)).toBe(written);
    expect(cardRequest({ notes })?.id).toBe("r1");
  }
  expect(withWrittenNotes(notes, "")).toBe(request);
});

it.each(["", "Call Anna", '{"a": 1}', '\n\n{"a": 1}\n\nb'])("shows the ordinary notes %j whole", (notes) => {
  expect(writtenNotes(notes)).toBe(notes);
  expect(withWrittenNotes("Old", notes)).toBe(notes);
});
