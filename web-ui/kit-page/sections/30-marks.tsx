import { useState } from "react";
import { Avatar, type AvatarSize } from "../../kit/avatar.js";
import { Badge, CountBadge, MonoText } from "../../kit/badge.js";
import { CopyButton } from "../../kit/copy-button.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { Skeleton, Spinner } from "../../kit/loading.js";
import { StatusDot } from "../../kit/status-dot.js";
import { GridBackdrop, SurfaceCard } from "../../kit/surface-card.js";
import { Tabs } from "../../kit/tabs.js";
import type { Tone } from "../../kit/tone.js";
import { LONG_TEXT, Row } from "../row.js";

export const title = "Cards, marks and menus";

const tones: Tone[] = ["running", "review", "blocked", "warn", "done", "neutral", "accent"];
const sizes: AvatarSize[] = ["xs", "sm", "md", "lg"];
const tabs = [
  { key: "board", label: "Board" },
  { key: "git", label: "Git" },
  { key: "memory", label: "Memory" },
];

export default function Marks() {
  const [tab, setTab] = useState("board");
  const [chosen, setChosen] = useState("nothing");
  const choose = (label: string) => ({ label, onSelect: () => setChosen(label) });
  return (
    <>
      <div className="grid gap-3 sm:grid-cols-3">
        <SurfaceCard tone="running" pulse className="p-3 pl-4">
          <p className="font-medium">Read the settings once</p>
          <p className="mt-1 flex items-center gap-2 text-label text-muted">
            <span className="text-running">running</span> <MonoText>4f2a91c</MonoText>
          </p>
        </SurfaceCard>
        <SurfaceCard tone="review" className="p-3 pl-4">
          <p className="truncate font-medium" title={LONG_TEXT}>
            {LONG_TEXT}
          </p>
          <p className="mt-1 text-label text-review">review</p>
        </SurfaceCard>
        <SurfaceCard interactive={false} className="p-3">
          <Skeleton className="h-5 w-3/4" />
          <Skeleton className="mt-1.5 h-4 w-1/3" />
        </SurfaceCard>
      </div>
      <Row label="Badges">
        {tones.map((tone) => (
          <Badge key={tone} tone={tone}>
            {tone}
          </Badge>
        ))}
      </Row>
      <Row label="Counts">
        {tones.map((tone, index) => (
          <CountBadge key={tone} tone={tone} title={tone}>
            {index * 7}
          </CountBadge>
        ))}
      </Row>
      <Row label="Dots, busy">
        <StatusDot tone="running" pulse /> running <Spinner /> <MonoText>feature/one-writer</MonoText>
      </Row>
      <Row label="People">
        {sizes.map((size) => (
          <Avatar key={size} name="Ada Lovelace" size={size} />
        ))}
        <Avatar name="Grace Hopper" size="md" color="#f2d06b" />
        <Avatar name="Broken Picture" size="md" picture="/missing.png" color="#7a3fb5" />
      </Row>
      <Row label="Menu">
        <DropdownMenu
          trigger="Actions"
          items={[
            { ...choose("Delete"), danger: true },
            { ...choose("Rename"), icon: <Icon name="edit" /> },
            { ...choose("Archive"), danger: true },
            { ...choose("Copy"), badge: <CountBadge>3</CountBadge> },
            { ...choose("Not now"), disabled: true },
          ]}
        />
        <DropdownMenu
          triggerVariant="icon"
          triggerLabel="More"
          triggerTitle="More"
          align="right"
          trigger={<Icon name="menu-dots" />}
          items={[choose("First"), choose("Second")]}
        />
        <CopyButton text="plenara add ." size="sm" />
        <CopyButton text=" " size="sm" />
        <ExternalLink href="https://example.org" className="sentence-link">
          A link
        </ExternalLink>
        <output className="text-muted">{`Chosen: ${chosen}`}</output>
      </Row>
      <Tabs tabs={tabs} active={tab} onChange={setTab} />
      <div className="relative flex h-32 items-center justify-center rounded-card border border-hairline text-muted">
        <GridBackdrop />
        <span className="relative">Nothing here yet</span>
      </div>
    </>
  );
}
