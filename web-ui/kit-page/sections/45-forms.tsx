import { useCallback, useState } from "react";
import { builtinCardDefaults, type CompleteCardDefaults } from "../../../common/card-defaults.js";
import { Button } from "../../kit/button.js";
import { CardDefaultsFields } from "../../kit/forms/card-defaults-fields.js";
import { parseKeywords } from "../../kit/forms/doc-keywords.js";
import { DocKeywordsEditor } from "../../kit/forms/doc-keywords-editor.js";
import { DraftKind, DraftScope } from "../../kit/forms/drafts.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { SavedTexts } from "../../kit/forms/saved-texts.js";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { DraftContext, useDraft } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { LONG_TEXT } from "../row.js";

export const title = "Forms that save";

const skill = (id: string, source: string, plugin?: string, description?: string) => ({
  id,
  name: id.replace(/^.*:/, ""),
  source,
  plugin,
  description,
});
const skills = [
  skill(
    "superpowers:brainstorming",
    "plugin",
    "superpowers",
    "Explores what is wanted before anything is built.",
  ),
  skill("superpowers:writing-plans", "plugin", "superpowers"),
  skill("release-notes", "user", undefined, "Writes the notes of a release from its commits."),
  skill("running-quality-checks", "bundled"),
  skill(LONG_TEXT.toLowerCase().replaceAll(" ", "-"), "project", undefined, LONG_TEXT),
];

const proposals = [
  {
    kind: "update",
    current: "react 18",
    proposed: "react 19",
    reason: "package.json has 19.3.1.",
    defaultChecked: true,
  },
  {
    kind: "stale",
    current: "jquery",
    proposed: "jquery",
    reason: "Not a dependency.",
    defaultChecked: false,
  },
  ...["zod 4", "vite 8"].map((proposed) => ({
    kind: "add" as const,
    current: null,
    proposed,
    reason: "A dependency.",
    defaultChecked: false,
  })),
] as const;

/** Responds after a moment, like a server, and refuses the text "wrong". */
async function answer(text: string): Promise<void> {
  await new Promise((done) => setTimeout(done, 300));
  if (text === "wrong") throw new Error("No such folder: wrong");
}

const texts = new SavedTexts("kit-texts");

export default function Forms() {
  const [folder, setFolder] = useState("/home/ada/projects");
  const [paths, setPaths] = useState("Login → dashboard\nCreate invoice");
  const [keywords, setKeywords] = useState(["react 18", "jquery"]);
  const [search, setSearch] = useState("");
  const [chosen, setChosen] = useState(["release-notes"]);
  const save = useCallback(async (text: string) => {
    await answer(text);
    setFolder(text);
  }, []);
  return (
    <div className="grid items-start gap-x-10 gap-y-8 lg:grid-cols-2">
      <div className="flex flex-col gap-5">
        <SavedField
          label="Folder"
          hint='Saved when you leave the field. "wrong" is refused.'
          text={texts.textOf("folder")}
          stored={folder}
          onSave={save}
        />
        <SavedField
          label="Critical paths (one per line)"
          isMultiline
          text={texts.textOf("paths")}
          stored={paths}
          onSave={async (text) => setPaths(text)}
        />
        <DocKeywordsEditor
          keywords={keywords}
          text={texts.textOf("keywords")}
          onSave={async (list) => setKeywords(parseKeywords(list))}
          onSuggest={async () => [...proposals]}
        />
      </div>
      <SkillsPicker
        skills={skills}
        search={search}
        onSearchChange={setSearch}
        isSelected={(id) => chosen.includes(id)}
        toggle={(id) => setChosen(chosen.includes(id) ? chosen.filter((one) => one !== id) : [...chosen, id])}
      />
      <Defaults />
      <SkillsPicker
        skills={[]}
        search=""
        onSearchChange={() => {}}
        isSelected={() => false}
        toggle={() => {}}
      />
    </div>
  );
}

const defaultsDrafts = new DraftKind<CompleteCardDefaults>("kit-defaults");

/** A dialog that keeps what the user typed, and asks before it closes with unsaved text. */
function Defaults() {
  const [isOpen, setOpen] = useState(false);
  const [scope, setScope] = useState(() => new DraftScope());
  const [stored, setStored] = useState<CompleteCardDefaults>(builtinCardDefaults);
  const close = async () => {
    if (!(await scope.confirmLeave())) return;
    setOpen(false);
    setScope(new DraftScope());
  };
  return (
    <div>
      <Button size="sm" onClick={() => setOpen(true)}>
        Card defaults
      </Button>
      <Modal open={isOpen} size="lg" title="Card defaults" onClose={close}>
        <DraftContext value={scope}>
          <DefaultsForm stored={stored} onSave={setStored} />
        </DraftContext>
      </Modal>
    </div>
  );
}

function DefaultsForm(props: {
  stored: CompleteCardDefaults;
  onSave: (value: CompleteCardDefaults) => void;
}) {
  const draft = useDraft(defaultsDrafts, "global", props.stored);
  return (
    <div className="flex flex-col gap-5">
      <CardDefaultsFields value={draft.value} onChange={draft.change} />
      <div className="flex items-center gap-3">
        <Button
          variant="primary"
          size="sm"
          disabled={!draft.isChanged}
          onClick={() => void draft.save(async () => props.onSave(draft.value))}
        >
          Save global defaults
        </Button>
        <UnsavedMark draft={draft} />
      </div>
    </div>
  );
}
