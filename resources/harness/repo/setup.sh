#!/usr/bin/env bash
# Gives every session of Claude Code on this machine the team's working rules. It only adds: what is there under the
# same name is somebody's own and stays, so a second run changes nothing. It never asks, with or without CI.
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
mkdir -p "$rules"

added=0 kept=0
for page in "$here"/rules/*.md; do
  target="$rules/$(basename "$page")"
  if [ -e "$target" ] || [ -L "$target" ]; then
    kept=$((kept + 1))
  else
    # A link, so that the next version of the rules counts without another set-up.
    ln -s "$page" "$target"
    added=$((added + 1))
  fi
done
echo "rules in $rules: $added added, $kept already there"
