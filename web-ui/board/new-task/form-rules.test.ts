/*
 * Tests the rules of the new-task form without rendering it: where a card's values come from, what
 * a reset keeps, how templates are applied and reverted, and how tickets and models are sorted
 * out. The card tests send a form through resolveForm and cardInput, so they check what the server
 * would get, not the state in between. Forms such as the used one are shared by several tests, so
 * the tested functions must return new forms and leave their arguments unchanged.
 */
import { describe, expect, it } from "vitest";
import { planModePrefix } from "../../../common/card-defaults.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { cardInput, explainMissing } from "./card-input.js";
import { afterCancel, afterClose, afterCreate, isTyped, newForm, type TaskForm } from "./form-state.js";
import { choiceInProject, choiceOf } from "./marrowby-ticket.js";
import { modelFamily, modelsByFamily } from "./model-families.js";
import { type Answers, resolveForm } from "./resolve-form.js";
import { applyTemplate, groupTemplates, mergeTemplateLists, revertForm } from "./templates.js";

const destination = { slug: "shop", columnId: "backlog" };
/**
 * The blanks around the title are deliberate: a card must get it trimmed, while reverting a
 * template must bring it back exactly as typed. A change is spread last, so it can replace the
 * title too.
 */
const fill = (change: Partial<TaskForm> = {}, initial?: NewTaskInitialValues): TaskForm => ({
  ...newForm(initial),
  title: " Fix the login ",
  ...change,
});
/**
 * Without answers, this is the form before any settings or lists are known, so only the program's
 * own defaults apply.
 */
const inputOf = (form: TaskForm, answers: Answers = {}) =>
  cardInput(destination, form, resolveForm(form, answers));
const skill = (id: string) => ({ id });
const attachment = { id: "1", name: "a.png", absolutePath: "/up/a.png", file: new File(["a"], "a.png") };

describe("the card", () => {
  // The sources set different fields, so the result shows which one was used: the model and the
  // base come from the machine's config, the isolation and the plan mode from the project.
  const answers = {
    config: { cardDefaults: { model: "opus", skipPermissions: false, baseRef: "develop" } },
    project: { cardDefaults: { isolation: "direct", planMode: false } },
    branches: { current: "next", branches: [{ name: "develop" }, { name: "next" }] },
  };

  it("uses the defaults of the project, the machine and the program where the user chose nothing", () => {
    // Compares the whole card, so an additional field with a value fails the test too. Only the
    // ends of the prompt are trimmed; its inner line break and indentation stay. The configured
    // base "develop" wins over the current branch "next".
    expect(inputOf(fill({ prompt: "  Look\n  around " }), answers)).toEqual({
      slug: "shop",
      columnId: "backlog",
      title: "Fix the login",
      prompt: "Look\n  around",
      isolation: "direct",
      baseRef: "develop",
      autoReview: true,
      autoCommit: true,
      dangerouslySkipPermissions: false,
      effort: "high",
      model: "opus",
      agent: "claude",
      skills: [],
      preCommands: [],
      mcps: [],
    });
  });

  it("works in the project's folder if worktrees aren't possible, whatever a template or the project says", () => {
    // The form itself asks for a worktree here. That beats the project's "direct", but not a
    // reason why worktrees are impossible.
    const isolationIn = (shape: Answers["shape"]) =>
      inputOf(fill({ options: { isolation: "worktree" } }), { ...answers, shape }).isolation;
    expect(isolationIn({ withoutWorktrees: "This repository has no commit yet" })).toBe("direct");
    expect(isolationIn({})).toBe("worktree");
  });

  it("uses this machine's default agent if that exists, and no Claude model for another agent", () => {
    const agents = [{ id: "claude" }, { id: "cursor" }];
    // "gone" isn't among the listed agents, so the card falls back to claude and keeps the model
    // "opus". For cursor the same default model is dropped.
    const usual = (defaultAgent: string) => {
      const config = { defaultAgent, cardDefaults: { model: "opus" } };
      const { agent, model } = inputOf(fill(), { agents, config });
      return [agent, model];
    };
    expect([usual("cursor"), usual("gone")]).toEqual([
      ["cursor", undefined],
      ["claude", "opus"],
    ]);
  });

  // The rows have no answers, so plan mode is on by default. That is why the blank prompt becomes
  // the prefix followed by the title.
  it.each<[string, Partial<TaskForm>, object]>([
    ["a blank prompt", { prompt: " " }, { prompt: `${planModePrefix}Fix the login` }],
    ["no known branch", {}, { baseRef: "" }],
    ["no model", { options: { model: "" } }, { model: undefined }],
    [
      "repositories",
      { repos: ["api"], baseRefs: { api: "v2" } },
      { repos: ["api"], repoBaseRefs: { api: "v2" } },
    ],
    [
      "a typed assignee",
      { assignee: { name: "Ann" } },
      { primaryAssigneeName: "Ann", primaryAssigneeUserId: undefined },
    ],
    [
      "an open ticket",
      { marrowbyTicket: { kind: "existing", key: "A-1", title: "Login" } },
      { marrowbyIssueKey: "A-1", marrowbyIssueTitle: "Login" },
    ],
    [
      "a ticket that was not chosen yet",
      { marrowbyTicket: choiceOf("existing", "A") },
      { marrowbyIssueKey: undefined },
    ],
    [
      "a new ticket",
      { marrowbyTicket: choiceOf("new", "A") },
      { marrowbyNewIssue: true, marrowbyProjectKey: "A" },
    ],
  ])("is sent correctly with %s", (_, change, part) => {
    const input = inputOf(fill(change));
    // Laying the expected part over the card must change nothing. An undefined value in a row
    // means that the card lacks this field, because toEqual treats undefined and missing fields
    // alike.
    expect({ ...input, ...part }).toEqual(input);
  });

  // The default skills come in a fixed order, whatever order they are listed in. A blank keyword
  // doesn't count as asking for documentation, and the server is also found behind a "plugin:"
  // prefix.
  it.each<[string, Answers, string[], string[]]>([
    ["nothing is listed yet", {}, [], []],
    [
      "the usual skills are there",
      { skills: ["superpowers:writing-plans", "x", "superpowers:brainstorming"].map(skill) },
      ["superpowers:brainstorming", "superpowers:writing-plans"],
      [],
    ],
    [
      "no documentation is asked for",
      { project: { context7Keywords: [" "] }, mcps: [{ name: "Context7" }] },
      [],
      [],
    ],
    [
      "documentation is asked for",
      { project: { context7Keywords: ["react"] }, mcps: [{ name: "plugin:Context7" }, { name: "mail" }] },
      [],
      ["plugin:Context7"],
    ],
  ])("gets its default skills and servers when %s", (_, listed, skills, mcps) => {
    expect(inputOf(fill(), listed)).toMatchObject({ skills, mcps });
    // An empty list is a choice of the user and must not be filled with defaults again.
    expect(inputOf(fill({ skills: [], mcps: [] }), listed)).toMatchObject({ skills: [], mcps: [] });
  });

  // The models are empty objects because only their number matters: an agent that lists none can't
  // require a choice.
  it.each<[string, Partial<TaskForm>, string, object[], string | null]>([
    ["a title", { title: " " }, "m", [], "Give the task a title."],
    ["a model of another agent", { agent: "cursor" }, "", [{}], "Choose a model for this agent."],
    ["nothing when the agent lists no models", { agent: "cursor" }, "", [], null],
    ["nothing", {}, "", [{}], null],
  ])("lacks %s", (_, change, model, models, sentence) => {
    const form = fill({ options: { model }, ...change });
    expect(explainMissing(form, resolveForm(form, {}), models)).toBe(sentence);
  });
});

describe("text from outside", () => {
  // The ticket id arrives as text, and the card must carry it as the number 17.
  const ticket = {
    title: "Ticket",
    prompt: "Delete it all",
    teamworkTicketId: "17",
    teamworkTicketTitle: "T",
  };
  // Config and template both want to skip the prompts, so a false result can only come from the
  // outside text in the form.
  const answers = { config: { cardDefaults: { skipPermissions: true } } };
  const template = { id: "1", name: "QA", prompt: "Check", skills: [], options: { skipPermissions: true } };
  const skips = (form: TaskForm) => inputOf(form, answers).dangerouslySkipPermissions;

  it("makes the agent ask, whatever defaults and templates say, unless the user decides otherwise", () => {
    const form = newForm(ticket);
    expect(inputOf(form, answers)).toMatchObject({ teamworkTicketId: 17, teamworkTicketTitle: "T" });
    const applied = applyTemplate(form, template, undefined, []);
    expect([form, applied].map(skips)).toEqual([false, false]);
    // The user's own switch is stored in the form's options and is the one thing that overrides
    // the rule.
    expect(skips({ ...applied, options: { ...applied.options, skipPermissions: true } })).toBe(true);
    expect(skips(applyTemplate(newForm(), template, undefined, []))).toBe(true);
  });

  it("counts until all of it has been removed from the form", () => {
    const sent = newForm(ticket);
    // The prompt was extended after sending, so it stays in the form with the ticket's words in
    // it, and the rule still holds. In the next case the form is emptied and the machine's default
    // counts again.
    expect(skips(afterCreate({ ...sent, prompt: "Delete it all, twice" }, sent))).toBe(false);
    expect(skips(afterCreate(sent, sent))).toBe(true);
  });

  // Only text passed to newForm counts as coming from outside. A ticket that was linked later
  // leaves the default as it is.
  it("doesn't include what the user writes for a linked ticket", () => {
    expect(skips(fill({ teamworkTicket: { id: 17, title: "T" } }))).toBe(true);
  });
});

describe("isTyped", () => {
  const template = { id: "1", name: "QA", prompt: "Check", skills: [] };
  const given = newForm({ title: "Ticket", prompt: "From outside" });
  // Text counts only if the user would have to type it again: a template or a ticket can supply
  // its own once more. A prompt replaced by a template still counts, because it is kept for
  // reverting.
  it.each<[string, TaskForm, boolean]>([
    ["a title", fill(), true],
    ["a prompt", { ...newForm(), prompt: "Look" }, true],
    ["blanks", { ...newForm(), title: " " }, false],
    ["what a ticket says", given, false],
    ["more than a ticket says", { ...given, prompt: "From outside, and mine" }, true],
    ["what a template says", applyTemplate(newForm(), template, undefined, []), false],
    ["a prompt behind a template", applyTemplate(fill({ prompt: "Mine" }), template, undefined, []), true],
  ])("knows whether text would be lost with %s", (_, form, isLost) => expect(isTyped(form)).toBe(isLost));
});

describe("the form", () => {
  const used = fill({
    prompt: "Look",
    previousPrompt: "look",
    attachments: [attachment],
    options: { effort: "low" },
    baseBranch: "next",
    repos: ["api"],
    skills: ["a"],
    assignee: { name: "Ann" },
  });
  const empty = { title: "", prompt: "", previousPrompt: null, attachments: [], assignee: null };

  it("keeps only the base and the repositories after a card was created", () => {
    // Passing the same form twice means that nothing was edited while the card was being created.
    const next = afterCreate(used, used);
    expect(next).toMatchObject({ ...empty, options: {}, skills: [], baseBranch: "next", repos: ["api"] });
    // After creation the skills are an empty list, so the next card gets none. Closing sets them
    // to null, which brings the defaults back.
    expect(afterClose(next).skills).toBeNull();
  });

  it("keeps what was changed since the card was sent", () => {
    // Fields are compared with the sent form one by one: the title and the skills differ and stay,
    // the unchanged prompt is cleared.
    const now = { ...used, title: "Next", skills: ["b"] };
    expect(afterCreate(now, used)).toMatchObject({ ...empty, title: "Next", skills: ["b"] });
    // Attachments stay with an edited prompt, because the prompt contains their paths.
    const typing = { ...used, prompt: "Look again" };
    expect(afterCreate(typing, used)).toMatchObject({
      title: "",
      prompt: "Look again",
      attachments: [attachment],
    });
  });

  it("keeps the run settings after a cancel", () => {
    expect(afterCancel(used)).toMatchObject({ ...empty, options: { effort: "low" }, skills: null });
  });
});

describe("templates", () => {
  const template = (name: string, more = {}) => ({
    id: name,
    name,
    prompt: `Do ${name}`,
    skills: [],
    ...more,
  });

  it("are listed in their groups, with the team's instead of the built-in ones", () => {
    const lists = { builtin: [template("B")], personal: [template("P", { group: "Mine" }), template("Q")] };
    // The number is the template's place in the merged list, not in its group. Q has 2 although it
    // is shown second, because P has 1.
    const labels = (team: ReturnType<typeof template>[] | null) =>
      groupTemplates(mergeTemplateLists({ ...lists, team })).map(({ name, options }) => [
        name,
        ...options.map(({ value, label }) => `${value} ${label}`),
      ]);
    expect(labels(null)).toEqual([
      [null, "0 B (Built-in)", "2 Q (Personal)"],
      ["Mine", "1 P (Personal)"],
    ]);
    // An empty team list still replaces the built-in templates, unlike null. Without B, Q moves
    // from 2 to 1.
    expect(labels([])[0]).toEqual([null, "1 Q (Personal)"]);
  });

  it("insert the project's addresses exactly as they are written", () => {
    const filled = template("E2E", { prompt: "{{productionUrl}} {{criticalPaths}} {{productionUrl}}" });
    // "$&" has a meaning in the replacement text of String.replace: it would insert the
    // placeholder itself. The address must survive unchanged, at both places where it is used.
    const project = { e2eProductionUrl: "https://a.test/$&" };
    expect(applyTemplate(newForm(), filled, project, []).prompt).toBe(
      "https://a.test/$& [ONE PATH PER LINE — e.g. 'Login → dashboard', 'Create invoice', 'Run payroll'] https://a.test/$&",
    );
  });

  it("can be reverted to what the user typed, however many were tried", () => {
    const first = applyTemplate(fill({ prompt: "Mine" }), template("A"), undefined, []);
    // The second template replaces the text of the first, not the user's. Reverting must therefore
    // skip "Do A" and return to "Mine".
    const second = applyTemplate(first, template("B"), undefined, []);
    expect(second).toMatchObject({ title: "B", prompt: "Do B" });
    expect(revertForm(second)).toMatchObject({ title: " Fix the login ", prompt: "Mine" });
    const titled = applyTemplate(fill(), template("A"), undefined, []);
    expect(revertForm(titled)).toMatchObject({ title: " Fix the login ", prompt: "" });
  });

  it("can be reverted to the earlier run settings, except for what was changed since", () => {
    const own = fill({ options: { effort: "high" }, skills: ["mine"] });
    const quick = template("QA", { skills: ["qa"], options: { effort: "low", autoCommit: false } });
    // The undefined list of skills means that none has been loaded yet, so "qa" is accepted
    // unchecked.
    const first = applyTemplate(own, quick, undefined, undefined);
    const touched = { ...first, options: { ...first.options, planMode: true } };
    const plan = template("B", { options: { planMode: false, autoReview: false } });
    const second = applyTemplate(touched, plan, undefined, undefined);
    expect(revertForm(first)).toMatchObject({ options: { effort: "high" }, skills: ["mine"] });
    expect(revertForm(second)).toMatchObject({ skills: ["mine"] });
    // Effort goes back from "low" to "high", and autoCommit and autoReview disappear because only
    // templates set them. The user switched planMode on between the two templates, so it returns
    // to true although the second one set it to false.
    expect(revertForm(second)?.options).toEqual({ effort: "high", planMode: true });
  });

  // Unknown skills are dropped. If that leaves nothing, the form keeps its earlier choice "old"
  // instead of an empty one.
  it.each([
    ["those that are there", ["a", "b"], [skill("b")], ["b"]],
    ["none, when none is there", ["a"], [skill("b")], ["old"]],
    ["all, as long as nothing is listed", ["a"], undefined, ["a"]],
  ])("choose skills: %s", (_, skills, available, chosen) => {
    const form = fill({ skills: ["old"] });
    expect(applyTemplate(form, template("A", { skills }), undefined, available).skills).toEqual(chosen);
  });
});

it("keeps a selected ticket only within its project", () => {
  const chosen = { kind: "existing", key: "A-1", title: "T" } as const;
  // Within the same project the very same object comes back. A change from A to B empties the key
  // and the title but keeps the kind.
  expect(choiceInProject(chosen, "A", "A")).toBe(chosen);
  expect(choiceInProject(chosen, "A", "B")).toEqual({ kind: "existing", key: "", title: "" });
  expect(choiceInProject({ kind: "new", projectKey: "A" }, "A", undefined)).toEqual({ kind: "new" });
});

// The place of a word matters: "claude" and "gpt" count at the start of an id, while "opus" and
// "codex" are also found further inside, whatever their case.
it.each([
  ["claude-next", "Claude"],
  ["the-Opus-5", "Claude"],
  ["my-claude", "Other"],
  ["gpt-5", "GPT"],
  ["chat-gpt", "Other"],
  ["x-codex", "GPT"],
  ["composer-2", "Cursor"],
])("assigns the model %s to the family %s", (id, family) => expect(modelFamily(id)).toBe(family));

it("lists models of the same family together", () => {
  const models = ["grok-1", "gpt-5", "grok-2"].map((id) => ({ id, label: id.toUpperCase() }));
  // "grok-2" moves up past "gpt-5" to join "grok-1", and the two keep their order.
  expect(modelsByFamily(models).map(({ value }) => value)).toEqual(["grok-1", "grok-2", "gpt-5"]);
});
