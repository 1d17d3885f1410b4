import { parseDomainList, senderDomain } from "../../../common/email-domains.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { projectText } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function ClientDomains({ project }: ProjectGroupProps) {
  const save = useProjectChange(project);
  const { clientDomains = [], clientEmails = [] } = project;
  const isWhole = (text: string) => unknownIn(text) === undefined;
  const field = projectText(project.id, "clients", { changeOf: clientsOf, save, isWhole });
  return (
    <SavedField
      label="Client email domains"
      isLabelHidden
      placeholder="client.example, ann@mail.example"
      hint="Domains and addresses of this project's clients. Their mails are sorted here, and answers to them may use what the team knows of the project. Of a mail provider such as gmail.com, add the address."
      stored={[...clientDomains, ...clientEmails].join(", ")}
      {...field}
      onSave={async (text, began) => {
        const unknown = unknownIn(text);
        if (unknown) throw new Error(`"${unknown}" is neither a domain nor an address.`);
        await field.onSave(text, began);
      }}
    />
  );
}

const piecesOf = (text: string) => text.split(/[\s,]+/).filter(Boolean);
const isAddress = (piece: string) => piece.indexOf("@") > 0;

/** The server would drop it without a word. */
const unknownIn = (text: string) =>
  piecesOf(text).find((piece) =>
    isAddress(piece) ? !senderDomain(piece) : parseDomainList(piece).length === 0,
  );

/** "@client.example" is a domain as well. */
function clientsOf(text: string) {
  const pieces = piecesOf(text);
  return {
    clientDomains: pieces.filter((piece) => !isAddress(piece)),
    clientEmails: pieces.filter(isAddress),
  };
}
