import type { InboxThread } from "../../../common/mail/inbox.js";
import { EmailWorkflow } from "../../shell/mail/email-workflow.js";
import { answeredMessage } from "./inbox-view.js";
import { refreshThreads } from "./list/thread-list.js";
import { useReplyText } from "./reader/reply-text.js";

/** Lets the user write a reply to a thread. It starts with what they typed below the thread's header. */
export function ReplyWorkflow({ thread, onClose }: { thread: InboxThread; onClose: () => void }) {
  const { threadId, from, answerTo, subject, project } = thread;
  const [typed, type] = useReplyText(threadId);
  const messageId = answeredMessage(thread);
  if (!messageId) return null;
  const isTyped = typed.trim() !== "";
  const request = subject ? `Reply to "${subject}".` : "Reply to this mail.";
  return (
    <EmailWorkflow
      initialThread={{ threadId, messageId, from, answerTo, subject }}
      initialKnowledgeSlugs={project?.knowsRecipients ? [project.id] : []}
      initialInput={{
        to: answerTo,
        instruction: isTyped ? typed : request,
        tone: "Professional",
        isTyped,
      }}
      onClose={onClose}
      onSaved={() => {
        type("");
        void refreshThreads();
      }}
    />
  );
}
