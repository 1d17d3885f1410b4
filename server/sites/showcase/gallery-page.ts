/**
 * Switches to the light theme if the visitor has chosen it. Runs before anything is painted, otherwise the page would
 * be dark for a moment.
 */
export const THEME_SCRIPT = `
try { if (localStorage.getItem("showcase-theme") === "light") document.documentElement.classList.add("light"); } catch {}
`;

/** Filters the list and switches the theme. Sends no requests. */
export const GALLERY_SCRIPT = `
const one = (id) => document.getElementById(id);
const [search, client, author, type] = ["search", "client", "author", "type"].map(one);
function filter() {
  const text = search.value.trim().toLowerCase();
  for (const section of document.querySelectorAll("section")) {
    const { name, key } = section.dataset;
    const isChosen = !client.value || client.value === key || client.value === name;
    let shown = 0;
    for (const row of section.querySelectorAll("li")) {
      const matches = !text || [name, key, row.dataset.author].some((value) => value.includes(text));
      row.hidden =
        !matches ||
        (author.value !== "" && author.value !== row.dataset.author) ||
        (type.value !== "" && type.value !== row.dataset.type);
      if (!row.hidden) shown += 1;
    }
    section.hidden = !isChosen || shown === 0;
  }
}
for (const field of [search, client, author, type]) field.addEventListener("input", filter);
one("theme").addEventListener("click", () => {
  const isLight = document.documentElement.classList.toggle("light");
  try { localStorage.setItem("showcase-theme", isLight ? "light" : ""); } catch {}
});
filter();
`;

/**
 * Colours are variables, dark by default. The class `light`, which THEME_SCRIPT and the theme
 * button set on the root element, replaces them, so a new colour variable needs a value in both
 * blocks. The rule for `[hidden]` is needed because `li` is a flex box here, which overrides the
 * browser's own way of hiding; without it, rows that the filter hides would stay visible.
 * `.picture` has a fixed width and ratio so that the empty span of a publish without a thumbnail
 * takes the same space as an image. A chip's border uses `currentcolor` and so follows the colour
 * of its grade.
 */
export const GALLERY_STYLE = `
:root { color-scheme: dark; --page: #101114; --card: #191b20; --line: #2b2e36; --text: #eceef2; --soft: #9aa1ad; --accent: #8db4ff; }
:root.light { color-scheme: light; --page: #f6f7f9; --card: #fff; --line: #dfe2e8; --text: #1b1e24; --soft: #5c6470; --accent: #1f5fd0; }
* { box-sizing: border-box; }
[hidden] { display: none !important; }
body { margin: 0 auto; max-width: 68rem; padding: 2.5rem 1.25rem; background: var(--page); color: var(--text); font: 1rem/1.5 system-ui, sans-serif; }
header { display: flex; align-items: start; justify-content: space-between; gap: 1rem; }
h1 { margin: 0; font-size: 1.75rem; line-height: 1.2; text-wrap: balance; }
h2 { margin: 0; font-size: 1.125rem; }
p { margin: 0.25rem 0 0; color: var(--soft); }
a { color: var(--accent); }
button, input, select { font: inherit; color: inherit; background: var(--card); border: 1px solid var(--line); border-radius: 0.5rem; padding: 0.5rem 0.75rem; }
button { cursor: pointer; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
form { display: flex; flex-wrap: wrap; gap: 0.5rem; margin: 1.5rem 0; }
input { flex: 1 1 14rem; min-width: 0; }
select { max-width: min(100%, 14rem); text-overflow: ellipsis; }
section { margin-top: 1rem; padding: 1rem 1.25rem; background: var(--card); border: 1px solid var(--line); border-radius: 0.75rem; }
section > div { display: flex; align-items: baseline; justify-content: space-between; gap: 1rem; }
ul { list-style: none; margin: 0.5rem 0 0; padding: 0; }
li { display: flex; flex-wrap: wrap; align-items: center; gap: 0.25rem 1rem; padding: 0.75rem 0; border-top: 1px solid var(--line); }
.picture { width: 7.5rem; aspect-ratio: 16 / 10; object-fit: cover; object-position: top; border-radius: 0.375rem; background: var(--line); }
.words { flex: 1 1 14rem; min-width: 0; overflow-wrap: anywhere; }
.version { font-variant-numeric: tabular-nums; font-weight: 600; }
.chip { margin-left: 0.375rem; padding: 0.0625rem 0.4375rem; border: 1px solid currentcolor; border-radius: 1rem; font-size: 0.75rem; }
.grade-a, .grade-b { color: #3fae6a; } .grade-c { color: #c89525; } .grade-d, .grade-f { color: #dd5f52; }
.links { display: flex; gap: 1rem; }
small, footer { color: var(--soft); }
footer { margin-top: 2rem; font-size: 0.875rem; }
`;
