/*
 * Feeds raw response bodies to refusalWords and checks the words it extracts: message fields in
 * upper or lower case, nested objects and lists, plain text, and web pages or blank bodies, which
 * give an empty text.
 */
import { expect, it } from "vitest";
import { refusalWords } from "./refusal-words.js";

it.each([
  ['{"message":"Full authentication is required","code":1000}', "Full authentication is required"],
  ['{"MESSAGE":"Task is locked","STATUS":"Error"}', "Task is locked"],
  ['{"error":{"code":403,"message":"Not shared\\nwith you"}}', "Not shared with you"],
  ['{"errors":[{"title":"Conflict","detail":"Hours overlap"}]}', "Hours overlap"],
  ['{"error":"invalid_grant","error_description":"Sign in again"}', "Sign in again"],
  ['{"code":7}', ""],
  ["Back soon\n", "Back soon"],
  ["\n<!doctype html><title>502</title>", ""],
  ["", ""],
])("reads %s as '%s'", (body, words) => expect(refusalWords(body)).toBe(words));
