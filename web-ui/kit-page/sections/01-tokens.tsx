import { Icon } from "../../kit/icon.js";
import { ICONS, type IconName } from "../../kit/icon-registry.js";
import { StatusDot } from "../../kit/status-dot.js";
import { type Tone, toneBadgeClasses, toneTextClasses } from "../../kit/tone.js";
import { Row } from "../row.js";

export const title = "Surfaces, text and tones";

const surfaces = { page: "bg-bg", panel: "bg-surface-1", field: "bg-field", floating: "bg-elev" };
const tones: Tone[] = ["running", "review", "blocked", "warn", "done", "neutral", "accent"];
const iconNames = Object.keys(ICONS).filter((name): name is IconName => name in ICONS);

export default function Tokens() {
  return (
    <>
      <div className="grid grid-cols-4 gap-3">
        {Object.entries(surfaces).map(([name, fill]) => (
          <div key={name} className={`${fill} flex flex-col gap-1.5 rounded-card border border-hairline p-4`}>
            <p className="text-title">On {name}</p>
            <p className="text-muted">Secondary text</p>
            <p className="text-label text-faint">Faint text, for hints</p>
            <p className="flex flex-wrap gap-x-3 gap-y-1 text-label">
              {tones.map((tone) => (
                <span key={tone} className={`${toneTextClasses[tone]} inline-flex items-center gap-1.5`}>
                  <StatusDot tone={tone} /> {tone}
                </span>
              ))}
            </p>
            <p className="flex flex-wrap gap-1.5 text-label font-semibold">
              {tones.map((tone) => (
                <span key={tone} className={`${toneBadgeClasses[tone]} rounded-pill px-2 py-0.5`}>
                  {tone}
                </span>
              ))}
            </p>
            <p className="rounded-control bg-accent-soft px-2 py-1 text-ink">Chosen</p>
          </div>
        ))}
      </div>
      <Row label="Type">
        <span className="text-display">Display</span>
        <span className="text-title">Title</span>
        <span className="text-body">Body</span>
        <span className="text-reading">Reading</span>
        <span className="text-label">Label</span>
        <span className="font-mono text-label text-muted">main · 4f2a91c</span>
      </Row>
      <Row label="Icons">
        {iconNames.map((name) => (
          <span key={name} title={name} className="text-muted hover:text-ink">
            <Icon name={name} />
          </span>
        ))}
      </Row>
    </>
  );
}
