import { describe, expect, it } from "vitest";
import { parseDomainList, projectsForEmailDomain, senderDomain } from "./email-domains.js";

describe("parseDomainList", () => {
  it.each([
    [
      "an address, a mail domain and a plain word",
      "https://WWW.Client.example/about, @mail.client.example word",
      ["www.client.example", "mail.client.example"],
    ],
    ["a domain given twice", "a.example\nA.example,,b.example", ["a.example", "b.example"]],
    ["nothing", "  ", []],
  ])("reads %s", (_, text, expected) => {
    expect(parseDomainList(text)).toEqual(expected);
  });
});

describe("senderDomain", () => {
  it.each([
    ["Ann Lee <Ann@Client.Example>", "client.example"],
    ["ann@client.example", "client.example"],
    ['"a@b" <x@y@client.example/path> <other@else.example>', "client.example"],
    ["ann@client.example> ", "client.example"],
    ["ann@localhost", null],
    ["Ann Lee", null],
  ])("reads from %s the domain %s", (from, expected) => {
    expect(senderDomain(from)).toBe(expected);
  });
});

describe("projectsForEmailDomain", () => {
  const projects = [
    { slug: "by-name", name: "Big-Client Website" },
    { slug: "other", name: "Abacus", clientDomains: ["other.example"] },
    { slug: "claimed", name: "Relaunch", clientDomains: ["Mail.BigClient.example", "ab.example"] },
  ];
  it.each([
    ["claims before names", "mail.bigclient.example", ["claimed", "by-name"]],
    ["names by the last label but one", "BigClient.example", ["by-name"]],
    ["no names by a label of two letters", "ab.example", ["claimed"]],
    ["nothing for a stranger", "stranger.example", []],
  ])("returns %s", (_, domain, expected) => {
    expect(projectsForEmailDomain(domain, projects)).toEqual(expected);
  });
});
