/*
 * Renders the part of the design form that deals with example files and the brand's colours. A
 * file comes from the computer or from the client's Drive folder, and both ways go through `form`,
 * which hands the result back in `design.example`. The choice of how to use the files appears only
 * once there is one, and the palette choice once there is a file or a domain to read a logo from.
 * Apart from whether the Drive folder is open, nothing is kept here.
 */
import { useId, useState } from "react";
import type { ExampleMode, PaletteIntent } from "../../../common/designs/brief.js";
import { EXAMPLE_ACCEPT } from "../../../common/designs/uploads.js";
import { FileChoice } from "../../kit/file-choice.js";
import { DriveFolder } from "../../shell/pickers/drive-folder.js";
import { ChosenFile } from "../chosen-file.js";
import { ChoiceList } from "./choice-list.js";
import type { DesignForm } from "./design-draft.js";
import type { NewDesign } from "./new-design.js";

/**
 * The promise that "source" needs no description is kept by `missingText`, so the two must change
 * together.
 */
const MODES: readonly { value: ExampleMode; title: string; text: string }[] = [
  {
    value: "reference",
    title: "Brand reference",
    text: "Brand guides, logos, imagery. Used alongside the description below.",
  },
  {
    value: "source",
    title: "Generate the design from these files",
    text: "The files are the brief, for example the output of the project-architect skill. They are read first and take precedence. No description needed.",
  },
];

/**
 * The order here is the order on screen. The chosen value is sent along even if the list was never
 * shown, in which case it is the design's default.
 */
const PALETTES: readonly { value: PaletteIntent; title: string; text: string }[] = [
  {
    value: "logo",
    title: "Use their logo colours",
    text: "The palette is built around the colours they already chose.",
  },
  {
    value: "logo-accent",
    title: "Logo colours as accents only",
    text: "Their colours carry CTAs, links and emphasis; the rest of the palette is chosen freely. Good when a single mid-tone cannot carry a whole page.",
  },
  {
    value: "strategy",
    title: "Explore a new palette",
    text: "Compose a fresh palette. Their colours are recorded but set aside.",
  },
];

interface ExampleFieldsProps {
  form: DesignForm;
  design: NewDesign;
  /**
   * While true, the file button is disabled and the hint, including its offer of the Drive folder,
   * gives way to "Uploading...".
   */
  isUploading: boolean;
}

/** Lets the user choose files that a design should follow, and how to use them and the brand's colours. */
export function ExampleFields({ form, design, isUploading }: ExampleFieldsProps) {
  const { example, exampleMode, paletteIntent } = design;
  // The folder is rendered only while there is no example as well, so a file that arrives by
  // upload hides it even though this stays true.
  const [isDriveOpen, setDriveOpen] = useState(false);
  // Ties the hint to the fieldset for screen readers, with an id that stays unique if the form is
  // rendered twice.
  const id = useId();
  // Spaces alone don't count as a domain. With both a domain and a file, the hint on colours names
  // the site.
  const hasDomain = design.domain.trim() !== "";
  // Removing the file also sets the mode back to "reference". Otherwise a "source" that was chosen
  // for it would carry over to the next file, because `takenExample` sets the mode only for
  // briefs.
  return (
    <>
      <fieldset aria-describedby={`${id}-hint`} className="flex min-w-0 flex-col items-start gap-2">
        <legend className="mb-1.5 text-label font-medium text-muted">
          Example design, or a discovery brief, to build from (optional)
        </legend>
        {example ? (
          <ChosenFile
            filename={example.filename}
            onRemove={() => form.change({ example: null, exampleMode: "reference" })}
          />
        ) : (
          <FileChoice
            label="Choose a file"
            accept={EXAMPLE_ACCEPT}
            disabled={isUploading}
            onFiles={([file]) => file && void form.takeExample(file)}
          />
        )}
        <p id={`${id}-hint`} className="text-label text-faint">
          {isUploading
            ? "Uploading..."
            : "Upload whatever the client sent: a zipped site, an HTML file, a PDF, a Word doc, or a screenshot. A discovery brief (.yml from the project-architect skill) makes the session start from its answers. Several files? Zip them, or add them in the chat afterwards."}
          {!isUploading && !example && (
            <>
              {" Or "}
              <button
                type="button"
                aria-expanded={isDriveOpen}
                onClick={() => setDriveOpen(!isDriveOpen)}
                className="sentence-link"
              >
                take it from the client's Drive folder
              </button>
              .
            </>
          )}
        </p>
        {isDriveOpen && !example && (
          <DriveFolder
            take="all"
            onPick={async (file) => {
              // The folder stays open until the file has been taken, and closes only after that.
              await form.takeDriveFile(file);
              setDriveOpen(false);
            }}
            onClose={() => setDriveOpen(false)}
            className="self-stretch"
          />
        )}
      </fieldset>
      {example && (
        <ChoiceList
          legend="How to use the files"
          choices={MODES}
          value={exampleMode}
          onChange={(mode) => form.change({ exampleMode: mode })}
        />
      )}
      {(hasDomain || example) && (
        <ChoiceList
          legend="Brand palette"
          hint={`Colours are read from the client's logo${hasDomain ? " on their site" : " in the uploaded files"}.`}
          choices={PALETTES}
          value={paletteIntent}
          onChange={(intent) => form.change({ paletteIntent: intent })}
        />
      )}
    </>
  );
}
