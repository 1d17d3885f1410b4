import type { CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { AssigneePick } from "../../shell/cards/assignee-picker.js";
import type { BaseRefs } from "../../shell/cards/repo-branches.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import type { MarrowbyTicketChoice } from "./marrowby-ticket.js";

/** The settings with which the agent runs. */
export type RunOptions = Omit<CompleteCardDefaults, "baseRef" | "skerrow">;

/** A file whose path is in the prompt. */
export interface PromptAttachment {
  id: string;
  name: string;
  /** The path where the server stored the file, exactly as it is in the prompt. */
  absolutePath: string;
  /** Needed for the preview. */
  file: File;
}

export type SectionName = "preCommands" | "mcps" | "skills";

/** The run settings that a template can change. */
export type TemplateChoices = Pick<TaskForm, "options" | "skills">;

/** What the user has typed and selected. `resolveForm` adds the defaults for everything else. */
export interface TaskForm {
  title: string;
  prompt: string;
  /** Identifies the card to the server, so that repeating a request after a lost response creates no second card. */
  wish: string;
  /** The prompt that "Revert" restores. Null if there is none. */
  previousPrompt: string | null;
  /** The title that "Revert" restores after a template has replaced it. Null if there is none. */
  previousTitle: string | null;
  /** The texts that the form started with or got from a template. The user hasn't typed them. */
  given: { title: string; prompt: string };
  /** What a template has put into the prompt. */
  templatePrompt: string | null;
  /**
   * The run settings from before a template was selected (`own`), and those that the template has set (`made`).
   * "Revert" restores `own`, but keeps every setting that differs from `made`, because the user has changed it since.
   */
  templateChoices: { own: TemplateChoices; made: TemplateChoices } | null;
  attachments: readonly PromptAttachment[];
  /**
   * How many prompts this form has had. If an upload or an enhancement was started for an earlier prompt, its result is
   * ignored.
   */
  promptCount: number;
  /**
   * Whether the form contains text from outside, such as a ticket. The agent then asks before it acts, unless the user
   * decides otherwise.
   */
  isFromOutside: boolean;
  /** Null for this machine's default agent. */
  agent: string | null;
  options: Partial<RunOptions>;
  baseBranch: string;
  repos: readonly string[];
  baseRefs: BaseRefs;
  /** `skills` and `mcps` are null while the default ones apply. */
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

/** The state before the user has chosen anything, where the default skills and servers apply. */
const UNDECIDED = { ...NO_CHOICES, skills: null, mcps: null, sections: {} } satisfies Partial<TaskForm>;

/** Clears the prompt and everything that belongs to it. */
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

/** Whether the form contains text that exists nowhere else and would be lost. */
export function isTyped({ title, prompt, previousPrompt, previousTitle, given }: TaskForm): boolean {
  const isOwn = (text: string, givenText: string) => text.trim() !== "" && text !== givenText;
  return (
    previousPrompt !== null ||
    previousTitle !== null ||
    isOwn(title, given.title) ||
    isOwn(prompt, given.prompt)
  );
}

/** Returns the form after the user has cancelled the card. The next card keeps the run settings. */
export function afterCancel(form: TaskForm): TaskForm {
  return { ...withoutPrompt(form), ...UNDECIDED, title: "", isFromOutside: false };
}

/** Returns the form after its card was created. What the user has changed since sending it belongs to the next card. */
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

/**
 * Returns the form for the next time that it is opened. Call this when it closes after its card was created. If no
 * skills or servers are selected, the default ones apply again.
 */
export function afterClose(form: TaskForm): TaskForm {
  const orUndecided = (list: readonly string[] | null) => (list?.length ? list : null);
  return { ...form, skills: orUndecided(form.skills), mcps: orUndecided(form.mcps), sections: {} };
}

function outsideOptions(isFromOutside: boolean): Partial<RunOptions> {
  return isFromOutside ? { skipPermissions: false } : {};
}
