import { NotYet } from "../shell/not-yet.js";

export function ClientEmailsView() {
  return <NotYet name="Client Emails" />;
}
