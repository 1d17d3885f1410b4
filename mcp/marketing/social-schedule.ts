/*
 * Turns a number of posts per week and channel into a calendar. Channels with zero posts are
 * removed first, then postsOf builds one week's pattern for each remaining channel and repeats it
 * for every week. The merged posts are sorted by time, and the total is checked before any counts
 * or warnings are returned.
 */
import { z } from "zod";
import { SOCIAL_PLATFORMS, type SocialChannel } from "../../common/social-platforms.js";
import { areDistinct, keysOf, marketingTool } from "./marketing-tool.js";

interface Cadence {
  channel: SocialChannel;
  perWeek: number;
}

interface Post {
  /**
   * Counts from 1, unlike day.
   */
  week: number;
  /** 0 is Monday. */
  day: number;
  channel: SocialChannel;
}

/**
 * Applies to the whole plan, all channels and weeks together. Exactly 120 is still accepted.
 */
const MOST_POSTS = 120;

export const socialSchedule = marketingTool({
  name: "social_schedule",
  description:
    "Lay out which days to post on which channel. Returns each post's week, day (0 is Monday) and channel, plus counts per channel and warnings for a cadence a channel doesn't reward. Refuses a plan of no posts or more than 120.",
  input: z.object({
    cadence: z
      .array(
        z.object({
          channel: keysOf(SOCIAL_PLATFORMS),
          perWeek: z.int().min(0).max(100).describe("Posts a week; 0 plans the channel without posting"),
        }),
      )
      .max(5)
      .refine((cadence) => areDistinct(cadence.map(({ channel }) => channel)), "Name each channel once."),
    weeks: z.int().min(1).max(104),
  }),
  run({ cadence, weeks }) {
    // Everything below uses this list, so a channel set to zero appears in neither the counts nor
    // the warnings.
    const active = cadence.filter(({ perWeek }) => perWeek > 0);
    const posts = active.flatMap((entry) => postsOf(entry, weeks)).sort(byTime);
    if (posts.length === 0)
      throw new Error("No posts. Every channel is set to zero a week, so there is nothing to plan.");
    if (posts.length > MOST_POSTS) {
      throw new Error(
        `${posts.length} posts. That is more than anybody reviews, and an unreviewed calendar gets posted or abandoned rather than used. Shorten the plan or lower the cadence.`,
      );
    }
    // The product equals the number of posts laid out, because postsOf creates exactly perWeek
    // posts for each week.
    const perChannel = active.map(({ channel, perWeek }) => ({ channel, perWeek, total: perWeek * weeks }));
    return { posts, totalPosts: posts.length, perChannel, warnings: active.flatMap(warningsFor) };
  },
});

function postsOf({ channel, perWeek }: Cadence, weeks: number): Post[] {
  // Only use weekends if there are more than five posts a week.
  const lastDay = perWeek <= 5 ? 4 : 6;
  // Spreads the posts evenly from Monday to the last day. Three a week give 0, 2 and 4; two give 0
  // and 4. A single post would divide 0 by 0 without the Math.max, and lands on Monday with it.
  // Above seven, days repeat.
  const days = Array.from({ length: perWeek }, (_, index) =>
    Math.round((index * lastDay) / Math.max(1, perWeek - 1)),
  );
  return Array.from({ length: weeks }, (_, index) => index + 1).flatMap((week) =>
    days.map((day) => ({ week, day, channel })),
  );
}

function byTime(a: Post, b: Post): number {
  // Compares week, then day, then channel key, so the order of the input channels has no effect on
  // the calendar.
  return a.week - b.week || a.day - b.day || (a.channel < b.channel ? -1 : Number(a.channel > b.channel));
}

function warningsFor({ channel, perWeek }: Cadence): string[] {
  const { label, rewardedPerWeek } = SOCIAL_PLATFORMS[channel];
  // The rewarded number itself brings no warning. The empty list disappears when flatMap joins the
  // results.
  if (perWeek <= rewardedPerWeek) return [];
  return [
    `${label} at ${perWeek} a week is more than the channel rewards. Past about ${rewardedPerWeek}, the same audience sees the client too often and engagement per post falls.`,
  ];
}
