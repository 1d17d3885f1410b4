#!/usr/bin/env bash
# Gives every session of Claude Code on this machine the team's working rules. What somebody has
# written or changed there stays, and what they removed stays away; only pages that nobody has touched are renewed. It never asks, with or without CI.
set -euo pipefail

profile=team
while [ $# -gt 0 ]; do
  case "$1" in
    --profile) profile="${2:-}"; shift 2 || { echo "--profile needs a name" >&2; exit 2; } ;;
    *) echo "usage: setup.sh [--profile team]" >&2; exit 2 ;;
  esac
done
if [ "$profile" != team ]; then
  echo "There is no profile \"$profile\", only \"team\"." >&2
  exit 2
fi

here="$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)"
rules="${CLAUDE_CONFIG_DIR:-$HOME/.claude}/rules"
# What each page was when it was put there. By this it is known whether somebody has changed or removed it since.
notes="$rules/.from-team"
mkdir -p "$notes"

sum_of() { cksum <"$1" | tr -d ' '; }
put() {
  cp "$1" "$2.new"
  mv -f "$2.new" "$2"
  sum_of "$1" >"$notes/$(basename "$1").sum"
}

added=0 known=0
for page in "$here"/rules/*.md; do
  target="$rules/$(basename "$page")"
  note="$notes/$(basename "$page").sum"
  if [ -L "$target" ] && [ "$(readlink "$target")" = "$page" ]; then
    # Earlier versions put a link there, through which people wrote into what the next update replaces.
    rm "$target"
    put "$page" "$target"
    known=$((known + 1))
  elif [ -e "$target" ] || [ -L "$target" ]; then
    if [ -f "$note" ] && [ "$(sum_of "$target")" = "$(cat "$note")" ]; then
      put "$page" "$target"
      known=$((known + 1))
    else
      known=$((known + 1))
    fi
  elif [ -f "$note" ]; then
    # Somebody has removed it.
    known=$((known + 1))
  else
    put "$page" "$target"
    added=$((added + 1))
  fi
done
echo "rules in $rules: $added added, $known already there"
