/*
 * Edits a project's client domains and client addresses as one comma-separated text. The record
 * keeps them in two lists, so they are joined for display, domains first, and split again on
 * saving. A mixed order typed by the user is therefore regrouped.
 */
import { SavedField } from "../../kit/forms/saved-field.js";
import { projectText } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function ClientDomains({ project }: ProjectGroupProps) {
  const save = useProjectChange(project);
  const { clientDomains = [], clientEmails = [] } = project;
  return (
    <SavedField
      label="Client email domains"
      isLabelHidden
      placeholder="client.example, ann@mail.example"
      hint="Domains and addresses of this project's clients. Their mails are sorted here, and answers to them may use what the team knows of the project. Of a mail provider such as gmail.com, add the address."
      stored={[...clientDomains, ...clientEmails].join(", ")}
      {...projectText(project.id, "clients", { changeOf: clientsOf, save })}
    />
  );
}

/** Splits a text into domains and addresses. "@client.example" counts as a domain. */
function clientsOf(text: string) {
  // Commas, spaces and line breaks all separate. The filter drops the empty pieces that a leading
  // or trailing separator leaves, so an empty text gives two empty lists.
  const pieces = text.split(/[\s,]+/).filter(Boolean);
  const isAddress = (piece: string) => piece.indexOf("@") > 0;
  return {
    clientDomains: pieces.filter((piece) => !isAddress(piece)),
    clientEmails: pieces.filter(isAddress),
  };
}
