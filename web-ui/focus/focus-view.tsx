import { NotYet } from "../shell/not-yet.js";

/** Opens with the session that the browser's storage names. */
export function FocusView() {
  return <NotYet name="Focus" />;
}
