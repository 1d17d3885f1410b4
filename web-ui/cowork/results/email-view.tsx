/*
 * Opens the email workflow on an existing item.
 */
import { EmailWorkflow } from "../../shell/mail/email-workflow.js";
import type { ItemViewProps } from "../item-views.js";

export function EmailView({ item, onClose }: ItemViewProps) {
  return <EmailWorkflow initialItem={item} onClose={onClose} />;
}
