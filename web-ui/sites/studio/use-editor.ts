/*
 * Connects the page with the editor in the frame through window messages. A listener passes
 * accepted messages to `take`, which updates the state, calls the owner's callbacks or lets
 * `answerRequest` reply. The counter `starts` ties the parts together: each "editor:ready" raises
 * it, and the effects that depend on it then send the look, brand, requested design and comments
 * again. Until the first start, these effects send nothing. A `DesignFollower` stands between the
 * design named in the address and the one that the editor shows.
 */
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { textOf } from "../../../common/json.js";
import { rpc } from "../../kit/rpc.js";
import { DesignFollower } from "./design-follower.js";
import { answerRequest } from "./editor-requests.js";
import {
  type EditorMessage,
  editorMessage,
  exportOf,
  type StudioExport,
  studioBrand,
  studioTheme,
} from "./protocol.js";
import { reviewThreads } from "./review-threads.js";

const COMMENTS_POLL_MS = 30_000;

export interface EditorOptions {
  /** The origin of the editor's page. */
  origin: string;
  /** The design that is named in the page's address. */
  requested: string | null;
  onDesignShown(designId: string): void;
  onExported(exported: StudioExport): void;
  onRepublish(designId: string): void;
  onSync(): void;
  onFailed(sentence: string): void;
}

/**
 * The template type makes the compiler reject a message type without the "host:" prefix.
 */
export type PostToEditor = (type: `host:${string}`, fields: Record<string, unknown>) => void;

export interface Editor {
  frame: RefObject<HTMLIFrameElement | null>;
  /** How many times the editor has started. 0 until it is ready. */
  starts: number;
  /** The design that the editor shows. */
  design: string | null;
  post: PostToEditor;
}

/** Exchanges messages with the editor in the frame. Keeps its look, brand, design and comments up to date. */
export function useEditor(options: EditorOptions): Editor {
  const { origin, requested } = options;
  const frame = useRef<HTMLIFrameElement>(null);
  // Null until the effect below has created the follower, hence the optional calls.
  const follower = useRef<DesignFollower>(null);
  const [starts, setStarts] = useState(0);
  const [design, setDesign] = useState<string | null>(null);
  // The browser delivers the message only if the frame's document has this origin, so a frame that
  // has moved to another site gets nothing. Without a frame, the message is dropped silently.
  // `fields` is spread last, so it must not contain `v` or `type`, which it would overwrite.
  const post: PostToEditor = (type, fields) => {
    frame.current?.contentWindow?.postMessage({ v: 1, type, ...fields }, origin);
  };
  const { identity, refreshComments } = useComments(design, starts, post);

  // The effect events see the newest props and state. The effect that uses them therefore needn't
  // list them as dependencies, and the listener and the follower survive each render.
  const open = useEffectEvent((designId: string) => post("host:openDesign", { designId }));
  const showDesign = useEffectEvent((designId: string) => {
    setDesign(designId);
    options.onDesignShown(designId);
  });
  const take = useEffectEvent((message: EditorMessage) => {
    const designId = textOf(message.designId);
    switch (message.type) {
      case "editor:ready":
        // The follower is restarted at once, while the new count takes effect with the next
        // render. The effect that requests the design thus meets a follower that already knows
        // about the restart.
        follower.current?.restart();
        setStarts((count) => count + 1);
        break;
      case "editor:documentChanged":
        if (designId) follower.current?.editorShows(designId);
        break;
      case "editor:exportDone": {
        // A message from which `exportOf` can't read an export is ignored.
        const exported = exportOf(message);
        if (exported) options.onExported(exported);
        break;
      }
      case "editor:republish":
        options.onRepublish(designId);
        break;
      case "editor:syncDesigns":
        options.onSync();
        break;
      case "editor:error":
        options.onFailed(textOf(message.message) || "The editor failed.");
        break;
      default:
        answerRequest(message, { post, fail: options.onFailed, identity, refreshComments });
    }
  });

  // The follower and the listener live equally long. Only another origin replaces them, and the
  // cleanup closes the old follower so that the two don't overlap.
  useEffect(() => {
    const following = new DesignFollower({ open, onShown: showDesign });
    follower.current = following;
    const listen = (event: MessageEvent) => {
      const message = editorMessage(event, origin, frame.current?.contentWindow);
      if (message) take(message);
    };
    addEventListener("message", listen);
    return () => {
      removeEventListener("message", listen);
      following.close();
    };
  }, [origin]);

  useTheme(starts, post);
  useBrand(starts, post);
  // Runs again after each start, because a reloaded editor has to be told the design anew, and
  // whenever the address names another design. It stands after the effect that creates the
  // follower, since effects run in the order of their declaration.
  useEffect(() => {
    if (starts > 0) follower.current?.request(requested);
  }, [starts, requested]);
  return { frame, starts, design, post };
}

/**
 * Sends the page's look to the editor whenever it changes: by the settings, another window or the computer's dark mode.
 */
function useTheme(starts: number, post: PostToEditor): void {
  const send = useEffectEvent(() => {
    const root = document.documentElement;
    const style = getComputedStyle(root);
    const look = studioTheme(root.classList.contains("light"), (name) => style.getPropertyValue(name));
    post("host:theme", { ...look });
  });
  useEffect(() => {
    if (starts === 0) return;
    send();
    // `attributeFilter` alone switches on the watching of attributes. Changes of other attributes
    // or of child elements send nothing.
    const observer = new MutationObserver(() => send());
    observer.observe(document.documentElement, { attributeFilter: ["class", "style"] });
    return () => observer.disconnect();
  }, [starts]);
}

function useBrand(starts: number, post: PostToEditor): void {
  const { data } = rpc.brand.org.useQuery(undefined, { retry: false });
  // The two colours are taken out as single values, so that the effect below compares them by
  // content. A new `data` object with the same colours sends nothing.
  const { primary, secondary } = studioBrand(data) ?? {};
  const send = useEffectEvent((brand: object) => post("host:setBrand", { brand }));
  useEffect(() => {
    // One colour is enough to send the brand. The other is then undefined.
    if (starts > 0 && (primary || secondary)) send({ primary, secondary });
  }, [starts, primary, secondary]);
}

/**
 * Sends clients' comments to the editor if the design has a review. Also returns that review, and a function that reads
 * the comments again.
 */
function useComments(designId: string | null, starts: number, post: PostToEditor) {
  // While no design is shown, the query is disabled, and the empty id only satisfies the input
  // type.
  const { data: identity } = rpc.studio.reviewIdentity.useQuery(
    { designId: designId ?? "" },
    { enabled: designId !== null },
  );
  // These defaults only fill the input of the next query, which stays disabled until there is an
  // identity.
  const { projectSlug = "", designCardId = "", version = 0, previewUrl = null } = identity ?? {};
  const comments = rpc.review.comments.useQuery(
    { projectSlug, designCardId, version },
    { enabled: Boolean(identity), refetchInterval: COMMENTS_POLL_MS },
  );
  const { data, error } = comments;
  // An error counts only while there are no comments at all. If the first read fails, the editor
  // gets an empty list with the error. If a later poll fails, it keeps the comments it has.
  const failure = data ? undefined : error?.message;
  const send = useEffectEvent(() => {
    const threads = reviewThreads(data ?? [], previewUrl);
    post("host:comments", { designId, identity, threads, ...(failure && { error: failure }) });
  });
  useEffect(() => {
    if (starts > 0 && identity && (data || failure)) send();
  }, [starts, identity, data, failure]);
  return { identity, refreshComments: comments.refetch };
}
