import { NotYet } from "../shell/not-yet.js";

export function LabView() {
  return <NotYet name="Lab" />;
}
