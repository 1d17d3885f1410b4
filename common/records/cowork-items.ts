import { z } from "zod";
import { BUILD_YOUR_OWN } from "../cowork/build-your-own.js";
import type { CoworkerItem, CoworkerLinks } from "./cowork.js";

/*
 * What an item contains depends on its kind. Its type isn't enough, because several kinds share one. Items may be years
 * old and come from any version, so a field that can't be read counts as missing, and an item of an unknown kind is
 * returned as it is stored.
 */

const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);
const anything = z.unknown();
const texts = z.array(z.string()).optional().catch(undefined);

const chipResult = z.looseObject({ format: text, destination: text }).optional().catch(undefined);
/** A text that an agent wrote for an item, in the time before such work ran on cards. */
const document = z.looseObject({ title: text, body: text, description: text });

const DOCUMENT_TYPES = [
  ...["marketing", "content", "research", "security", "proposal"],
  ...["ads-plan", "email-plan", "marketing-email", "social-plan"],
];

/** An item gets the first kind that matches, so their order matters. */
const KINDS = [
  /** A chip that the user is building with an agent. */
  kind("chip-builder", ["chat"], {
    input: z.looseObject({ chipId: z.literal(BUILD_YOUR_OWN), savingChipId: text, submittedChipId: text }),
    output: anything,
  }),
  /** A chip's run. If `testOf` is set, it tests a draft: `testOf` is the item in which that chip is being built. */
  kind("chip-run", ["chat"], {
    input: z.looseObject({
      chipId: z.string().min(1),
      /**
       * The chip's name at the time of the run. Used in documents for other people, because the item's title is the
       * user's own.
       */
      chipLabel: text,
      prompt: text,
      result: chipResult,
      testOf: text,
      packageHash: text,
    }),
    output: anything,
  }),
  /** A chat from the time before chats had agents of their own. */
  kind("old-chat", ["chat"], {
    input: z.looseObject({ messages: z.array(z.looseObject({ role: text, content: text }).catch({})) }),
    output: anything,
  }),
  kind("chat", ["chat"], { input: z.looseObject({ prompt: text }), output: anything }),
  kind("email", ["email"], {
    input: z.looseObject({
      mode: z.enum(["reply", "compose"]).optional().catch(undefined),
      threadId: text,
      messageId: text,
      to: text,
      instruction: text,
      tone: text,
      subject: text,
      knowledgeProjectSlugs: texts,
    }),
    output: anything,
  }),
  kind("design", ["dna"], {
    input: z.looseObject({ projectName: text, brandDescription: text, brandVision: text }),
    output: anything,
  }),
  kind("site-update", ["site-update"], {
    input: z.looseObject({ siteId: text, instructions: text }),
    output: anything,
  }),
  kind("wordpress-deploy", ["wpdeploy"], {
    input: z.looseObject({ dnaUrl: text, wpSiteId: text, mode: text }),
    output: anything,
  }),
  kind("dev-request", ["dev"], {
    input: z.looseObject({ title: text, description: text, neededBy: text }),
    output: anything,
  }),
  kind("search-review", ["marketing"], { input: z.looseObject({ url: z.string() }), output: document }),
  /**
   * A run of the search tools, in Google Ads or in the design studio. A job does the work, and the item keeps the
   * result.
   */
  kind("tracked-run", ["seo", "ads", "studio"], {
    input: z.looseObject({
      kind: text,
      jobId: text,
      accountId: text,
      authUser: number,
      fromPlan: text,
      cartridgeId: text,
      studioJobId: text,
      outExt: text,
      prompt: text,
    }),
    output: anything,
  }),
  kind("marketing-plan", ["marketing-plan"], {
    input: z.looseObject({ businessName: z.string() }),
    output: anything,
  }),
  /** A client's page that only has a proposal, and no marketing plan. */
  kind("proposal-intake", ["marketing-plan"], { input: z.looseObject({}), output: anything }),
  /**
   * Texts by agents. Includes results of audits in Google Ads, and plans from the time before such work ran on cards.
   */
  kind("document", DOCUMENT_TYPES, {
    input: z.looseObject({
      brief: text,
      keyword: text,
      url: text,
      target: text,
      budget: text,
      timeline: text,
    }),
    output: document,
  }),
] as const;

interface Content<Kind, Input, Output> {
  kind: Kind;
  input: Input;
  output?: Output;
}

function kind<Kind extends string, Input, Output>(
  name: Kind,
  types: readonly string[],
  schemas: { input: z.ZodType<Input>; output: z.ZodType<Output> },
) {
  return ({ type, input, output }: Readonly<CoworkerItem>): Content<Kind, Input, Output> | null => {
    const asked = types.includes(type) ? schemas.input.safeParse(input) : null;
    if (!asked?.success) return null;
    if (output === undefined) return { kind: name, input: asked.data };
    const result = schemas.output.safeParse(output);
    return result.success ? { kind: name, input: asked.data, output: result.data } : null;
  };
}

const links: z.ZodType<CoworkerLinks> = z.looseObject({
  boardCardId: text,
  boardProjectSlug: text,
  gmailDraftId: text,
  gmailThreadId: text,
  exports: z
    .array(z.looseObject({ kind: text, ref: text }).catch({}))
    .optional()
    .catch(undefined),
});

/** The content of an item of an unknown kind. */
interface OtherContent {
  kind?: undefined;
  input: unknown;
  output?: unknown;
}

type KnownContent = NonNullable<ReturnType<(typeof KINDS)[number]>>;

/** An item as the store returns it. */
export type CoworkItem = Omit<CoworkerItem, "input" | "output"> & (KnownContent | OtherContent);

export function readItem(stored: Readonly<CoworkerItem>): CoworkItem {
  const known = stored.links && { links: links.safeParse(stored.links).data ?? {} };
  const { output: _, ...facts } = stored;
  for (const read of KINDS) {
    const content = read(stored);
    if (content) return { ...facts, ...known, ...content };
  }
  return { ...stored, ...known };
}
