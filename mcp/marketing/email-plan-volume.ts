/*
 * Works out how many emails a plan sends and warns when that looks like too many. The table of
 * flows supplies both the accepted names and the number of emails in each flow. Those numbers are
 * added to the monthly campaigns to find the worst month for one subscriber, and each warning then
 * tests its own threshold, so several can appear together.
 */
import { z } from "zod";
import { keysOf, marketingTool } from "./marketing-tool.js";

interface EmailFlow {
  label: string;
  needs: string;
  worth: string;
  emails: number;
}

/**
 * A key added here becomes valid input at once through keysOf, but the limit of six flows in the
 * input schema is a separate number.
 */
const EMAIL_FLOWS = {
  welcome: {
    label: "Welcome",
    needs: "Somewhere people sign up. Nothing else.",
    worth: "The only moment a subscriber is guaranteed to be paying attention.",
    emails: 3,
  },
  "abandoned-cart": {
    label: "Abandoned cart",
    needs: "A cart, and the platform able to tell you it was abandoned.",
    worth: "They already chose the product. Nothing else in email is this close to a sale.",
    emails: 3,
  },
  "browse-abandon": {
    label: "Browse abandonment",
    needs: "Product-view tracking tied to an identified subscriber.",
    worth: "Interest without a cart. Weaker than an abandoned cart and easy to overdo.",
    emails: 2,
  },
  "post-purchase": {
    label: "Post-purchase",
    needs: "Order data, and something useful to say after the receipt.",
    worth: "Fewer support emails, and the first step toward a second order.",
    emails: 3,
  },
  "win-back": {
    label: "Win-back",
    needs: "Enough history to know what lapsed looks like for this client.",
    worth: "Cheaper than acquiring the same person again, and it cleans the list either way.",
    emails: 2,
  },
  replenishment: {
    label: "Replenishment",
    needs: "A product that runs out on a predictable schedule.",
    worth: "Arrives exactly when it is useful, which is why it outperforms a campaign.",
    emails: 2,
  },
} satisfies Record<string, EmailFlow>;

export const emailPlanVolume = marketingTool({
  name: "email_plan_volume",
  description:
    "Count what an email plan sends: campaigns over the period, emails in the chosen flows, and the most one subscriber could get in a month. Returns warnings when that is too much, with the facts of each flow.",
  input: z.object({
    campaignsPerMonth: z.int().min(0).max(1_000),
    months: z.int().min(1).max(60),
    flows: z.array(keysOf(EMAIL_FLOWS)).max(6),
    listSize: z.int().min(0).describe("Subscribers, roughly").optional(),
  }),
  run({ campaignsPerMonth, months, flows, listSize }) {
    const facts = flows.map((flow) => ({ flow, ...EMAIL_FLOWS[flow] }));
    // A flow named twice counts twice: welcome, win-back and welcome give 3 + 2 + 3 = 8.
    const flowEmails = facts.reduce((sum, { emails }) => sum + emails, 0);
    // Assumes that one subscriber gets every campaign of a month and all emails of every chosen
    // flow in that same month. With 9 campaigns and 8 flow emails, that is 17.
    const worst = campaignsPerMonth + flowEmails;

    const warnings: string[] = [];
    // Exactly 8 passes; 9 is the first number that warns.
    if (campaignsPerMonth > 8) {
      warnings.push(
        `${campaignsPerMonth} campaigns a month is roughly two a week. Past about eight, unsubscribes usually rise faster than revenue on a list that is not used to it.`,
      );
    }
    // This can fire without the warning above: 8 campaigns plus welcome and win-back make 13.
    if (worst > 12) {
      warnings.push(
        `A subscriber who triggers every flow could receive about ${worst} emails in one month. That is the person who unsubscribes, and the flows are worth more than the campaigns.`,
      );
    }
    // An omitted list size skips this check, whereas a size of 0 counts as a small list. The first
    // case to warn is 5 campaigns for at most 499 subscribers.
    if (listSize !== undefined && listSize < 500 && campaignsPerMonth > 4) {
      warnings.push(
        `A list of about ${listSize} does not need ${campaignsPerMonth} campaigns a month. Below a thousand subscribers the limit is what there is to say, not what the platform allows.`,
      );
    }
    if (flows.length === 0) {
      warnings.push(
        "No flows. Campaigns are the visible half of email marketing and usually the smaller half: a flow is built once and then works without anybody sending anything.",
      );
    }
    // Only campaigns is multiplied by the months, so 9 a month over 3 months gives 27. flowEmails
    // counts one pass through the flows, whatever the period.
    return {
      campaigns: campaignsPerMonth * months,
      flowEmails,
      worstCasePerSubscriberPerMonth: worst,
      warnings,
      flows: facts,
    };
  },
});
