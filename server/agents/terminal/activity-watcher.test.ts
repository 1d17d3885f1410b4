/*
 * Drives the watcher with a fake terminal and a fake clock, so that minutes pass at once and each
 * change of state is predictable. A test shows a screen, which counts as output, and then lets
 * time pass, which runs the timers that are due. Every reported change lands in `seen` as state
 * and turn number.
 */
import { expect, it } from "vitest";
import { ActivityWatcher } from "./activity-watcher.js";

const WORK = "✻ Pondering… (3s · esc to interrupt)";
const MENU = "Sure?\n❯ 1. Yes\n  2. No";
const BOX = "─────\n❯\n─────";

/** Returns a terminal and a clock that only change when the test changes them. */
function watch() {
  let now = 1_000_000;
  let alive = true;
  let screen = BOX;
  let output = () => {};
  let exit = () => {};
  const timers: { at: number; every: number; task: () => void }[] = [];
  const add = (task: () => void, ms: number, every: number) => {
    const timer = { at: now + ms, every, task };
    timers.push(timer);
    // The watcher may stop a timer that has already run. Without the check, index -1 would remove
    // the last timer instead.
    return () => void timers.splice(timers.indexOf(timer), timers.includes(timer) ? 1 : 0);
  };
  const seen: string[] = [];
  const watcher = new ActivityWatcher(
    {
      onDataLive: (_, data) => {
        output = () => data("", 0);
        return () => {
          output = () => {};
        };
      },
      onExit: (_, listener) => {
        exit = () => listener({ exitCode: 0 });
      },
      isAlive: () => alive,
      screenText: () => screen,
    },
    "card",
    (state, turn) => seen.push(`${state} ${turn}`),
    {
      now: () => now,
      interval: (task, ms) => add(task, ms, ms),
      timeout: (task, ms) => add(task, ms, 0),
    },
  );
  watcher.start();
  return {
    watcher,
    seen,
    timers,
    show(text: string) {
      screen = text;
      output();
    },
    pass(ms: number) {
      for (const end = now + ms; now < end; now += 50) {
        // Loops over a copy, because tasks add and stop timers. One that was stopped earlier in
        // the same step is skipped.
        for (const timer of [...timers]) {
          if (timer.at > now || !timers.includes(timer)) continue;
          if (timer.every) timer.at = now + timer.every;
          else timers.splice(timers.indexOf(timer), 1);
          timer.task();
        }
      }
    },
    die() {
      alive = false;
      exit();
    },
  };
}

it("counts a turn from the first work until the agent is idle, including questions", () => {
  const { seen, show, pass } = watch();
  show(WORK);
  pass(200);
  show(MENU);
  // The menu is first seen after 100 ms, and a periodic check must then find it at least a second
  // old, which can take about two seconds.
  pass(2_500);
  show(WORK);
  pass(200);
  show(BOX);
  pass(2_500);
  show(WORK);
  pass(200);
  expect(seen).toEqual(["working 1", "waiting 1", "working 1", "idle 1", "working 2"]);
});

it("ignores that a working agent looks idle for less than a second", () => {
  const { seen, show, pass } = watch();
  show(WORK);
  pass(200);
  show(MENU);
  pass(600);
  show(WORK);
  pass(3_000);
  expect(seen).toEqual(["working 1"]);
});

it("considers work finished when nothing changes for a minute", () => {
  const { seen, show, pass } = watch();
  show(WORK);
  // Leaves room for the quiet minute, the next periodic check and the settling.
  pass(63_000);
  expect(seen).toEqual(["working 1", "idle 1"]);
});

it("ends with its terminal and leaves no timer running", () => {
  const { watcher, seen, show, pass, die, timers } = watch();
  show(WORK);
  pass(200);
  // Leaves a check pending at the exit, so that both this timer and the periodic one must be
  // stopped.
  show(WORK);
  die();
  expect([seen, watcher.state, timers.length]).toEqual([["working 1", "idle 1"], "idle", 0]);
});
