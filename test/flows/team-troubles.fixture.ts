import { expect } from "vitest";
import type { CloudRequest, CloudTrouble, Route, TeamCloud } from "../bench/index.js";
import { type MachineTeam, openMachineTeam, type TeamMachine } from "./team-machines.fixture.js";

/** One attempt at something that users do. They try a second time if the first one fails. */
export interface Attempt {
  press(machine: TeamMachine): Promise<unknown>;
  /** Counts what exists afterwards, on both machines and in the cloud. */
  count(pressed: readonly TeamMachine[]): Promise<unknown>;
  once: unknown;
  /** The expected count if two users do this and each of them wants their own result. Defaults to `once`. */
  both?: unknown;
}

export interface UserAction {
  /** The requests by which the cloud learns about the action. Each of them is tested with each trouble. */
  steps: (Route | { route: Route; when: CloudTrouble["when"] })[];
  begin(team: MachineTeam, name: string): Promise<Attempt>;
}

interface Step {
  route: Route;
  when: (request: CloudRequest) => boolean;
}

type Trouble = (team: MachineTeam, step: Step, press: Attempt["press"]) => Promise<readonly TeamMachine[]>;

/** Presses again after an error, like a user. */
const pressUntilDone = async (press: Attempt["press"], machine: TeamMachine) => {
  const isDone = await press(machine).then(
    () => true,
    () => false,
  );
  if (!isDone) await press(machine).catch(() => undefined);
};

const answered =
  (reply: CloudTrouble): Trouble =>
  async ({ cloud, ann }, { route, when }, press) => {
    cloud.replace(route, { ...reply, when, times: 1 });
    await pressUntilDone(press, ann);
    return [ann];
  };

const troubles: Record<string, Trouble> = {
  "the request never arrives": answered({ status: 503 }),
  "only its answer is lost": answered({ drop: true, isDone: true }),
  "a gateway answers": answered({ status: 503, isDone: true }),
  "a network's sign-in page answers": answered({ text: "<html>Sign in</html>", isDone: true }),
  async "the server is killed right after sending"({ cloud, ann }, { route, when }, press) {
    let isSent = false;
    cloud.handle(route, async (request) => {
      if (isSent || request.token !== ann.token || !when(request)) return undefined;
      isSent = true;
      await ann.kill();
      return undefined;
    });
    await press(ann).catch(() => undefined);
    expect(isSent).toBe(true);
    await ann.start();
    await press(ann).catch(() => undefined);
    return [ann];
  },
  async "the other machine does the same at the same moment"({ cloud, ann, bob }, step, press) {
    await atOnce(
      cloud,
      step,
      [ann, bob].map((machine) => () => pressUntilDone(press, machine)),
    );
    return [ann, bob];
  },
};

/**
 * Runs several acts at the same moment. The first request of each machine waits for that of the other one, unless the
 * other act has already ended.
 */
export async function atOnce(
  cloud: TeamCloud,
  { route, when }: Step,
  acts: (() => Promise<unknown>)[],
): Promise<void> {
  const sent = new Set<string | undefined>();
  let goOn = () => {};
  const areBothThere = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  cloud.handle(route, async (request) => {
    if (!when(request)) return undefined;
    if (sent.add(request.token).size === 2) goOn();
    await areBothThere;
    return undefined;
  });
  await Promise.all(acts.map((act) => act().finally(goOn)));
}

/** Tests each step of an action with each trouble, and checks what exists afterwards. */
export async function goThroughTroubles(deed: UserAction): Promise<void> {
  const team = await openMachineTeam();
  let count = 0;
  for (const [trouble, happen] of Object.entries(troubles)) {
    for (const step of deed.steps) {
      const { route, when = () => true } = typeof step === "string" ? { route: step } : step;
      const { press, ...expected } = await deed.begin(team, `try ${++count}`);
      const pressed = await happen(team, { route, when }, press);
      const wanted = pressed.length > 1 ? (expected.both ?? expected.once) : expected.once;
      expect.soft(await expected.count(pressed), `${trouble}: ${route}`).toEqual(wanted);
    }
  }
}
