/*
 * Checks a social post against the rules of its channel and collects a finding for each rule it
 * breaks. The limits come from the shared table of platforms, and the usual number of hashtags
 * from a table here. The rules are independent and run in a fixed order, so one post can get
 * several findings.
 */
import { z } from "zod";
import { SOCIAL_PLATFORMS, type SocialChannel } from "../../common/social-platforms.js";
import { keysOf, marketingTool } from "./marketing-tool.js";

interface Finding {
  rule: string;
  detail: string;
}

/** How many hashtags a channel's readers are used to. Instagram's readers accept any number. */
const HASHTAGS: Partial<Record<SocialChannel, { most: number; custom: string }>> = {
  linkedin: { most: 5, custom: "hashtags. LinkedIn convention is three to five." },
  x: { most: 2, custom: "hashtags in 280 characters." },
  facebook: { most: 1, custom: "hashtags. Facebook is not a hashtag platform." },
  threads: { most: 1, custom: "hashtags. Threads convention is one at most." },
};

export const socialCopyCheck = marketingTool({
  name: "social_copy_check",
  description:
    "Check a post against its channel's hard rules: the character limit, hashtag counts, a link that can't be clicked, an empty opening line. Returns findings; an empty list means the copy passes.",
  input: z.object({ text: z.string().max(100_000), channel: keysOf(SOCIAL_PLATFORMS) }),
  run: ({ text, channel }) => ({ channel, findings: check(text, channel) }),
});

function check(text: string, channel: SocialChannel): Finding[] {
  const { label, maxChars, visibleChars } = SOCIAL_PLATFORMS[channel];
  const findings: Finding[] = [];
  const add = (rule: string, detail: string) => findings.push({ rule, detail });

  if (text.length > maxChars) {
    add("over-limit", `${text.length} characters. ${label} rejects anything over ${maxChars}.`);
  }
  // A hashtag must start the text or follow whitespace, so "a#b" and "##c" don't count. Letters
  // and digits of any script do.
  const hashtags = text.match(/(?<!\S)#[\p{L}\p{N}_]+/gu)?.length ?? 0;
  const usual = HASHTAGS[channel];
  // A channel without an entry is never reported. The stated number is still allowed: 5 hashtags
  // pass on LinkedIn and 6 don't.
  if (usual && hashtags > usual.most) add("too-many-hashtags", `${hashtags} ${usual.custom}`);
  // The word boundary keeps "Relink below" from matching.
  if (channel === "instagram" && /\b(?:link|click)\s+(?:below|here)\b/i.test(text)) {
    add(
      "no-clickable-link",
      "Instagram captions have no clickable link. Say 'link in bio', not 'below' or 'here'.",
    );
  }
  // Takes the first line alone; for an empty text, that is an empty string.
  const [hook = ""] = text.split("\n", 1);
  // Applies just to channels whose visible part is shorter than the full post, where the opening
  // line has to earn the rest.
  if (visibleChars < maxChars && !hook.trim()) {
    add("empty-hook", "The post opens with a blank line. The first line is the hook.");
  }
  return findings;
}
