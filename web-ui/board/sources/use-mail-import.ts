/*
 * Holds the state of a dialog that fetches unread mails and turns them into cards or replies.
 * Fetching fills the rows, the user edits them, and create or reply removes the rows that are
 * done. Edits are also handed to the row drafts of the slug, so a fetch can bring them back, and
 * they are dropped once a mail is dealt with. Late responses are checked against the newest
 * request, and an error that arrives after closing becomes a notice.
 */
import { useEffect, useRef, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refusalCode } from "../../shell/refusal.js";
import { type ImportStep, importMail } from "./import-mail.js";
import { dropRow, isRowChanged, keepRow, keptRow } from "./mail-row-drafts.js";
import { type MailRow, rowOf, titleOf } from "./mail-rows.js";
import { replyToMail } from "./reply-to-mail.js";

export type MailMode = "latest" | "sender";

const LATEST_COUNT = 10;
/** The key of the notice about mails that have no card yet. The next import removes this notice. */
const failureKey = (slug: string) => `mail import ${slug}`;

interface Options {
  slug: string;
  onClose: () => void;
  onCompleted: (count: number) => void;
}

/** Returns the state of the mail dialog and its actions. */
export function useMailImport({ slug, onClose, onCompleted }: Options) {
  const [mode, setMode] = useState<MailMode>("latest");
  const [sender, setSender] = useState("");
  const [maximum, setMaximum] = useState(LATEST_COUNT);
  const [rows, setRows] = useState<readonly MailRow[]>([]);
  const [repos, setRepos] = useState<readonly string[]>([]);
  const [error, setError] = useState<string | null>(null);
  /** Whether the server has responded, but there were no mails. */
  const [isEmpty, setEmpty] = useState(false);
  const [isFetching, setFetching] = useState(false);
  const [step, setStep] = useState<ImportStep | null>(null);
  const [isReplying, setReplying] = useState(false);
  /** The newest request. Only its response counts. */
  const question = useRef<object | null>(null);
  const isCancelled = useRef(false);
  const isShown = useIsShown();

  /** Ignores a response that is still pending, because it belongs to another mode or sender. */
  const dropAnswer = () => {
    question.current = null;
    setFetching(false);
  };
  // The order matters: the former request is invalidated and the old rows go before the sender is
  // checked, so even a missing sender leaves no outdated result behind. Only sender mode uses the
  // maximum set by the user.
  const fetchMail = async (from: MailMode) => {
    dropAnswer();
    setError(null);
    setEmpty(false);
    setRows([]);
    const wanted = from === "sender" ? sender.trim() : "";
    if (from === "sender" && !wanted) {
      return setError(
        "Enter a sender first: an address such as ann@example.com, or a domain such as @example.com.",
      );
    }
    // A fresh object equals nothing but itself, so it identifies this request. If the user starts
    // A and then B, question holds B's object, and A's late response or error is ignored.
    const own = {};
    question.current = own;
    setFetching(true);
    try {
      const maxResults = from === "sender" ? maximum : LATEST_COUNT;
      const { drafts } = await server.gmail.fetchUnread.mutate({ sender: wanted, maxResults }, longCall);
      // Leave isFetching alone here: it was already reset, or now belongs to a newer request.
      if (question.current !== own) return;
      setRows(drafts.map((draft) => keptRow(slug, rowOf(draft))));
      setEmpty(drafts.length === 0);
    } catch (reason) {
      if (question.current !== own) return;
      const isSignedOut = refusalCode(reason) === "UNAUTHORIZED";
      setError(errorSentence(reason) + (isSignedOut ? " Open Settings → Connections → Integrations." : ""));
    }
    setFetching(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only runs when the dialog opens.
  useEffect(() => {
    void fetchMail("latest");
    // Makes a response that comes after unmounting fail the same check.
    return () => {
      question.current = null;
    };
  }, []);

  /** Shows an error in the dialog or, if that is closed, as a notice. */
  const reportError = (text: string, key?: string) => {
    if (isShown()) setError(text);
    else showToast(text, "error", { sticky: true, key });
  };

  return {
    mode,
    sender,
    maximum,
    rows,
    repos,
    error,
    isEmpty,
    isFetching,
    step,
    isReplying,
    setMaximum,
    setRepos,
    fetch: () => void fetchMail(mode),
    chooseMode(next: MailMode) {
      if (next === mode) return;
      dropAnswer();
      setMode(next);
      setEmpty(false);
      setRows([]);
      setError(null);
      if (next === "latest") void fetchMail(next);
    },
    typeSender(text: string) {
      if (isFetching) dropAnswer();
      setSender(text);
    },
    edits: {
      isChanged: rows.some((row) => isRowChanged(slug, row)),
      startsSomething: true,
      clashes: {},
      discard: () => setRows((before) => before.map((row) => dropRow(slug, row))),
      insist: () => {},
    },
    changeRow(next: MailRow) {
      // Store the edit as well, since a later fetch replaces all rows and asks keptRow for each.
      keepRow(slug, next);
      setRows((before) => before.map((row) => (row.email.messageId === next.email.messageId ? next : row)));
    },
    /** Closes the dialog. A running import ends after its current step. */
    cancel() {
      // A ref rather than state, because the running import asks for the value through a callback
      // made earlier, which would keep seeing the old state.
      isCancelled.current = true;
      onClose();
    },
    async reply(row: MailRow) {
      setError(null);
      setReplying(true);
      const onFailed = (reason: unknown) => reportError(errorSentence(reason, "Failed to start reply task"));
      const isStarted = await replyToMail({ slug, row, repos, onFailed });
      setReplying(false);
      if (!isStarted) return;
      // Remove all mails of the thread, because the agent answers the whole thread.
      const isAnswered = ({ email }: MailRow) => email.threadId === row.email.threadId;
      for (const answered of rows.filter(isAnswered)) dropRow(slug, answered);
      setRows((before) => before.filter((other) => !isAnswered(other)));
    },
    async create() {
      if (rows.length === 0) return setError("Nothing to do — fetch some emails first.");
      setError(null);
      withdrawToast(failureKey(slug));
      // Each row goes in without its former failure, so that an old message isn't carried into
      // this run.
      const { created, left, problems } = await importMail({
        slug,
        rows: rows.map(({ failure: _, ...row }) => row),
        repos,
        onStep: setStep,
        isCancelled: () => isCancelled.current,
      });
      setStep(null);
      const isLeft = (row: MailRow) => left.some(({ email }) => email.messageId === row.email.messageId);
      // Drop the drafts of finished mails only; a row that is left keeps its edits for the next
      // attempt.
      for (const row of rows) if (!isLeft(row)) dropRow(slug, row);
      setRows(left);
      const hasFailed = left.some(({ failure }) => failure) || problems.length > 0;
      // Also counts as completed if nothing was created but nothing is left or failed either. With
      // 2 created and 1 failed row, it reports 2 and the dialog stays open with that row.
      if (created > 0 || (left.length === 0 && !hasFailed)) onCompleted(created);
      if (isShown()) {
        if (problems.length > 0) setError(problems.join("\n\n"));
        else if (left.length === 0) onClose();
        return;
      }
      // The rows are no longer on screen, so the notice has to name each failed mail itself.
      const failures = left.flatMap((row) => (row.failure ? `${titleOf(row)}: ${row.failure}` : []));
      if (hasFailed) reportError([...failures, ...problems].join("\n\n"), failureKey(slug));
    },
  };
}

export type MailImportState = ReturnType<typeof useMailImport>;
