import type { CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { AssigneePick } from "../../shell/cards/assignee-picker.js";
import type { BaseRefs } from "../../shell/cards/repo-branches.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import type { MarrowbyTicketChoice } from "./marrowby-ticket.js";

/** How the agent runs. */
export type RunOptions = Omit<CompleteCardDefaults, "baseRef" | "skerrow">;

/** A file that the prompt names. */
export interface PromptAttachment {
  id: string;
  name: string;
  /** Where the server stored it: these words stand in the prompt. */
  absolutePath: string;
  /** For its preview. */
  file: File;
}

export type SectionName = "preCommands" | "mcps" | "skills";

/** How a card runs, as far as templates say it. */
export type TemplateChoices = Pick<TaskForm, "options" | "skills">;

/** What was typed and chosen. What nobody chose is missing here: see `resolveForm`. */
export interface TaskForm {
  title: string;
  prompt: string;
  /** Names the card to the server, so that a press whose answer got lost can be repeated. */
  wish: string;
  /** What "Revert" brings back. */
  previousPrompt: string | null;
  /** The same for a title that a template has replaced. */
  previousTitle: string | null;
  /** What the form began with, or got from a template: nobody typed it. */
  given: { title: string; prompt: string };
  /** What a template has put into the prompt. */
  templatePrompt: string | null;
  /** The user's own choices, and those that a template has made of them: what differs from these was touched since. */
  templateChoices: { own: TemplateChoices; made: TemplateChoices } | null;
  attachments: readonly PromptAttachment[];
  /** Counts the prompts that this form has had: what was begun for one that is gone changes nothing. */
  promptCount: number;
  /** The text comes from somebody who may not tell an agent what to do. */
  isFromOutside: boolean;
  /** Null: the one that this machine usually takes. */
  agent: string | null;
  options: Partial<RunOptions>;
  baseBranch: string;
  repos: readonly string[];
  baseRefs: BaseRefs;
  /** Null: what this project's cards usually get. */
  skills: readonly string[] | null;
  mcps: readonly string[] | null;
  preCommands: readonly string[];
  sections: Partial<Record<SectionName, boolean>>;
  assignee: AssigneePick | null;
  isPickingAssignee: boolean;
  teamworkTicket: { id: number; title: string } | null;
  ticketSearch: string;
  marrowbyTicket: MarrowbyTicketChoice;
  skillSearch: string;
  isPromptExpanded: boolean;
  isKeptOpen: boolean;
}

const NO_CHOICES = {
  skills: [],
  mcps: [],
  preCommands: [],
  sections: { skills: false, mcps: false, preCommands: false },
  assignee: null,
  isPickingAssignee: false,
  teamworkTicket: null,
  ticketSearch: "",
  marrowbyTicket: { kind: "none" },
} satisfies Partial<TaskForm>;

/** A form that opens has no choice made yet, so that the usual skills and servers come in again. */
const UNDECIDED = { ...NO_CHOICES, skills: null, mcps: null, sections: {} } satisfies Partial<TaskForm>;

/** What belongs to a prompt goes with it. */
function withoutPrompt(form: TaskForm): TaskForm {
  return {
    ...form,
    prompt: "",
    wish: crypto.randomUUID(),
    previousPrompt: null,
    previousTitle: null,
    given: { title: "", prompt: "" },
    templatePrompt: null,
    templateChoices: null,
    attachments: [],
    promptCount: form.promptCount + 1,
  };
}

export function newForm(initial: NewTaskInitialValues = {}): TaskForm {
  const { title = "", prompt = "", isolation, teamworkTicketId, teamworkTicketTitle = "" } = initial;
  const ticketId = Number(teamworkTicketId);
  const isFromOutside = teamworkTicketId !== undefined;
  return {
    ...UNDECIDED,
    title,
    prompt,
    wish: crypto.randomUUID(),
    previousPrompt: null,
    previousTitle: null,
    given: { title, prompt },
    templatePrompt: null,
    templateChoices: null,
    attachments: [],
    promptCount: 0,
    isFromOutside,
    agent: null,
    options: { ...outsideOptions(isFromOutside), ...(isolation && { isolation }) },
    baseBranch: "",
    repos: [],
    baseRefs: {},
    teamworkTicket: ticketId > 0 ? { id: ticketId, title: teamworkTicketTitle } : null,
    skillSearch: "",
    isPromptExpanded: false,
    isKeptOpen: false,
  };
}

/** Whether words would be lost with the form that exist nowhere else. */
export function isTyped({ title, prompt, previousPrompt, previousTitle, given }: TaskForm): boolean {
  const isOwn = (text: string, givenText: string) => text.trim() !== "" && text !== givenText;
  return (
    previousPrompt !== null ||
    previousTitle !== null ||
    isOwn(title, given.title) ||
    isOwn(prompt, given.prompt)
  );
}

/** The user gives up the card. How it would have run stays, for the next one. */
export function afterCancel(form: TaskForm): TaskForm {
  return { ...withoutPrompt(form), ...UNDECIDED, title: "", isFromOutside: false };
}

/** The card is there. What was changed since it was sent belongs to the next one. */
export function afterCreate(now: TaskForm, sent: TaskForm): TaskForm {
  const isPromptSent = now.prompt === sent.prompt;
  const title = now.title === sent.title ? "" : now.title;
  const isFromOutside = now.isFromOutside && !(isPromptSent && title === "");
  const emptied = { ...NO_CHOICES, agent: null, options: outsideOptions(isFromOutside) };
  const choices = Object.entries(emptied).filter(
    ([name]) => Reflect.get(now, name) === Reflect.get(sent, name),
  );
  const kept = isPromptSent ? withoutPrompt(now) : now;
  return { ...kept, ...Object.fromEntries(choices), title, isFromOutside };
}

/** The form closes behind a card that is there. */
export function afterClose(form: TaskForm): TaskForm {
  const orUndecided = (list: readonly string[] | null) => (list?.length ? list : null);
  return { ...form, skills: orUndecided(form.skills), mcps: orUndecided(form.mcps), sections: {} };
}

function outsideOptions(isFromOutside: boolean): Partial<RunOptions> {
  return isFromOutside ? { skipPermissions: false } : {};
}
