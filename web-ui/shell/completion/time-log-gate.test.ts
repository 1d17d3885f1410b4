import { describe, expect, it } from "vitest";
import { timeLogGateDecision } from "./time-log-gate.js";

const to = (destination: "marrowby" | "clockify" | null, auto = false) => ({ destination, auto });
const destinations = (withTicket = to(null), withoutTicket = to(null), more = {}) => ({
  withTicket,
  withoutTicket,
  autoLog: false,
  configUnreadable: false,
  marrowbyUnknown: null,
  ...more,
});
const failed = () => Promise.reject(new Error("No answer."));
const NOT_KNOWN = "the card had not loaded, so whether it has a Marrowby ticket was not known";

describe("timeLogGateDecision", () => {
  it.each([
    ["no tracker", destinations(), {}, false, null],
    [
      "a tracker for tickets only, and a ticket",
      destinations(to("marrowby")),
      { marrowbyIssueKey: "A-1" },
      true,
      null,
    ],
    ["a tracker for tickets only, and no ticket", destinations(to("marrowby")), {}, false, null],
    [
      "a tracker that logs by itself",
      destinations(to("marrowby", true), to("marrowby", true)),
      {},
      false,
      null,
    ],
    [
      "a card that is not known, where the ticket decides",
      destinations(to("marrowby")),
      null,
      false,
      NOT_KNOWN,
    ],
    [
      "a card that is not known, where it does not",
      destinations(to("clockify"), to("clockify")),
      null,
      true,
      null,
    ],
    [
      "a ticket service that did not answer",
      destinations(to(null), to(null), { marrowbyUnknown: "it is down" }),
      {},
      false,
      "it is down",
    ],
    [
      "a ticket service that didn't respond, and another tracker",
      destinations(to("clockify"), to("clockify"), { marrowbyUnknown: "it is down" }),
      {},
      true,
      null,
    ],
    [
      "settings that can't be read",
      destinations(to(null), to(null), { configUnreadable: true }),
      {},
      false,
      "the server's config.json could not be read, so no time tracker was found",
    ],
  ])("decides with %s", async (_, answer, card, open, notLogged) => {
    const decision = await timeLogGateDecision(
      async () => answer,
      () => undefined,
      card,
    );
    expect(decision).toEqual({ open, notLogged });
  });

  const CHECK_FAILED = "the time destination check failed: No answer.";
  it.each([
    ["no tracker the last time", destinations(), null],
    ["a tracker the last time", destinations(to("marrowby")), CHECK_FAILED],
    [
      "unreadable settings the last time",
      destinations(to(null), to(null), { configUnreadable: true }),
      CHECK_FAILED,
    ],
    ["no earlier answer", undefined, CHECK_FAILED],
  ])("never keeps a card open if the check fails after %s", async (_, cached, notLogged) => {
    expect(await timeLogGateDecision(failed, () => cached, {})).toEqual({ open: false, notLogged });
  });
});
