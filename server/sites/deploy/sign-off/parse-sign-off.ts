/*
 * Chooses the rules for a manual step by its key and returns the object that is recorded as the
 * step's data. Short answers are checked here, while the redirect map and the form list go to
 * their own parsers. Every refusal reaches the caller as a thrown BAD_REQUEST.
 */
import { scannedForms } from "../../../../common/deploy/forms.js";
import type { DeployRun } from "../../../../common/deploy/records.js";
import { MAX_SIGN_OFF_TEXT } from "../../../../common/field-limits.js";
import { ownValue } from "../../../../common/json.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { parseConfirmedForms } from "./confirmed-forms.js";
import { parseRedirectMap } from "./redirect-map.js";

export type SignOffFields = Record<string, string>;

/** Turns the fields that the user filled in into the data that a manual step records. Throws if a field isn't valid. */
export function parseSignOff(
  stepKey: string,
  fields: SignOffFields,
  run: Pick<DeployRun, "steps">,
): Record<string, unknown> {
  // The `never` return type lets a call stand where a value is expected, as in the redirect map's
  // conditional.
  const refuse = (sentence: string): never => {
    throw new RpcError("BAD_REQUEST", sentence);
  };
  // A field that is missing and one that holds only spaces both become "", so one test for
  // emptiness covers them.
  const field = (name: string) => ownValue(fields, name)?.trim() ?? "";
  switch (stepKey) {
    case "backup":
    case "post-backup": {
      const checkpoint = { name: field("checkpointName"), id: field("checkpointId") };
      if (!checkpoint.name || !checkpoint.id) refuse("Enter the checkpoint name and id.");
      if (Math.max(checkpoint.name.length, checkpoint.id.length) > MAX_SIGN_OFF_TEXT)
        refuse(`A checkpoint name or id holds at most ${MAX_SIGN_OFF_TEXT} characters.`);
      return { checkpoint };
    }
    // The raw text goes to the parser, without the length limit for short answers, because a map
    // can have many lines.
    case "redirect-map": {
      const map = parseRedirectMap(ownValue(fields, "redirects") ?? "");
      return map.ok ? { redirects: map.redirects } : refuse(map.error);
    }
    case "confirm-forms":
      return { ...parseConfirmedForms(ownValue(fields, "forms") ?? "", scannedForms(run)) };
    case "confirm-inbox": {
      const confirmedWith = field("confirmedWith");
      if (!confirmedWith || confirmedWith.length > MAX_SIGN_OFF_TEXT)
        refuse(`Enter who confirmed the email arrived, in at most ${MAX_SIGN_OFF_TEXT} characters.`);
      return { confirmedWith };
    }
    case "dns":
      return refuse("Update DNS passes when its resolve check passes. Confirm it from the playbook view.");
    // Other steps have no rules here, so their fields are recorded as they came, untrimmed.
    default:
      return fields;
  }
}
