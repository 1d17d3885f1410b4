import { useState } from "react";
import { readableTextOn } from "../../common/color-math.js";
import { classNames } from "./class-names.js";

export type AvatarSize = "xs" | "sm" | "md" | "lg";

const sizeClasses: Record<AvatarSize, string> = {
  xs: "size-4.5 text-[0.5625rem]",
  sm: "size-5 text-[0.625rem]",
  md: "size-7 text-[0.75rem]",
  lg: "size-12 text-[1rem]",
};

export interface AvatarProps {
  name: string;
  picture?: string | null;
  color?: string | null;
  size?: AvatarSize;
  /** The classes of the initials if the person has no colour. */
  fallbackClassName?: string;
  className?: string;
}

export function Avatar({ name, picture, color, size = "sm", fallbackClassName, className }: AvatarProps) {
  const [failed, setFailed] = useState<string | null>(null);
  const shape = classNames("inline-flex shrink-0 rounded-pill", sizeClasses[size], className);
  if (picture && picture !== failed) {
    return (
      <img
        src={picture}
        alt={name}
        title={name}
        onError={() => setFailed(picture)}
        className={classNames(shape, "object-cover")}
      />
    );
  }
  return (
    <span
      role="img"
      aria-label={name}
      title={name}
      style={color ? { backgroundColor: color, color: textOn(color) } : undefined}
      className={classNames(
        shape,
        "select-none items-center justify-center leading-none font-semibold",
        !color && (fallbackClassName ?? "bg-accent text-accent-ink"),
      )}
    >
      {initialsOf(name)}
    </span>
  );
}

/** Returns the initials of a name: the first letters of its first and last word. */
export function initialsOf(name: string): string {
  const words = name.trim().split(/\s+/).filter(Boolean);
  const ends = words.length > 1 ? [words[0], words.at(-1)] : words;
  // Splits by character, not by code unit, because a name may begin with an emoji.
  return ends
    .map((word) => [...(word ?? "")][0] ?? "")
    .join("")
    .toUpperCase();
}

/** Returns the readable text colour for a background. Defaults to white if the background isn't "#rrggbb". */
function textOn(color: string): string {
  return /^#[0-9a-f]{6}$/i.test(color) ? readableTextOn(color) : "#ffffff";
}
