import { NotYet } from "../../shell/not-yet.js";

export function AdminAnalytics() {
  return <NotYet name="Admin" />;
}
