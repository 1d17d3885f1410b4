export type TourPhase = "setup" | "live" | "summary";

/** What has to happen before the tour moves on by itself: the lit element is pressed, or the session has something. */
export type TourGate = "click" | "created" | "named" | "folder";

export interface TourStep {
  /** The `data-tour` mark of the element to light. */
  anchor?: string;
  title: string;
  body: string;
  gate?: TourGate;
  /** Moving on makes a session where none is open. */
  createsSession?: boolean;
  /** Here the user chooses how the tour goes on. */
  isDecision?: boolean;
}

const steps: Record<TourPhase, readonly TourStep[]> = {
  setup: [
    {
      anchor: "sessions-grid",
      title: "Your sessions",
      body: "Each session is a card: Saved Sessions on top, running ones first, and Reusable Templates below. Blank sessions you back out of are discarded automatically.",
    },
    {
      anchor: "new-session",
      title: "Create a session",
      body: "Click New session to open the setup screen — go ahead, this tour follows along.",
      gate: "created",
      createsSession: true,
    },
    {
      anchor: "setup-name",
      title: "Name it, pick a model",
      body: "Give the session a name and choose the model and reasoning effort above it. Type a name to continue.",
      gate: "named",
    },
    {
      anchor: "setup-workdir",
      title: "Working project directory",
      body: "The folder the session runs in — skills and MCP servers are discovered from here and its parents, and a Claude session can't spawn without it. Pick one to continue. The Claude directory fields below control which CLAUDE.md and .claude config the session inherits.",
      gate: "folder",
    },
    {
      anchor: "frontload-field",
      title: "Front-loaded context",
      body: "A reusable prompt sent right after the skills priming — standing instructions the session always begins with. It travels with templates.",
    },
    {
      anchor: "skills-tab",
      title: "Skills and MCP servers",
      body: "Open the Skills tab to prime the session with skills; the MCP servers tab works the same way for detected and custom servers.",
      gate: "click",
    },
    {
      anchor: "save-buttons",
      title: "Keep what you built",
      body: "Save keeps this setup in the sidebar; Save as template turns it into a reusable blueprint you can spawn fresh sessions from.",
    },
    {
      title: "See it live?",
      body: "Saved Prompts, Notes, and headless children exist inside a running session. Spawn this session now and the tour continues live — or finish with a quick summary.",
      isDecision: true,
    },
  ],
  live: [
    {
      anchor: "rail-injectory-icon",
      title: "Saved Prompts",
      body: "Click the bookmark to open Saved Prompts: up to 50 reusable prompts, with images, that you send into the session with one click.",
      gate: "click",
    },
    {
      anchor: "injectory-new",
      title: "Prepare an injection",
      body: "New opens the injection editor: name, prompt body, and images (drop or paste). Hover a row for a preview with Inject buttons.",
    },
    {
      anchor: "rail-notes-icon",
      title: "Notes",
      body: "The notepad opens session Notes: titled text notes and checklists that stay with the session and its templates.",
    },
    {
      title: "You're all set",
      body: "That's Focus. Each session can also spawn up to two headless Q&A children with their own models. Replay this tour anytime from Take a tour.",
    },
  ],
  summary: [
    {
      title: "Saved Prompts and Notes",
      body: "Inside a running session, the right rail holds Saved Prompts (up to 50 reusable prompts, with images, that you send with one click) and Notes (text notes and checklists that travel with templates).",
    },
    {
      title: "Headless children — and you're set",
      body: "A running session can also spawn up to two headless Q&A children with their own models. Replay this tour anytime from Take a tour.",
    },
  ],
};

/** The later phases go on where the setup ends. */
export function stepsOf(phase: TourPhase): readonly TourStep[] {
  return phase === "setup" ? steps.setup : [...steps.setup, ...steps[phase]];
}
