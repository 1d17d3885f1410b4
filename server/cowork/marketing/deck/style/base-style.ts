/**
 * The backgrounds, the type and the basic layout. Text colours depend on the slide's mode. Each text runs in the
 * direction of its first letter, otherwise a Hebrew "from ₪900 to ₪1,500" would be shown in the wrong order.
 */
const GROUND = `
*{box-sizing:border-box}
html{-webkit-text-size-adjust:100%}
body{margin:0;background:var(--paper);color:var(--ink);font:400 clamp(1rem,.94rem + .3vw,1.2rem)/1.6 var(--f-body);overflow-wrap:break-word;-webkit-font-smoothing:antialiased;-webkit-print-color-adjust:exact;print-color-adjust:exact}
h1,h2,h3,h4,p,ul,dl,dd{margin:0;padding:0}
ul{list-style:none}
h1,h2,h3,h4,p,li,td,dd,a{unicode-bidi:plaintext}
a{color:inherit}
:focus-visible{outline:3px solid var(--accent);outline-offset:4px}
.slide{--text:var(--ink);--soft:var(--muted-text);--strong:var(--accent-text);--strong2:var(--accent2-text);--line:color-mix(in srgb,var(--text) 18%,transparent);position:relative;display:flex;flex-direction:column;justify-content:center;min-height:100vh;min-height:100svh;padding:clamp(3.5rem,9vh,7rem) clamp(1.25rem,6vw,6rem);background:var(--paper);color:var(--text)}
.slide[data-mode=tint]{background:var(--tint)}
.slide[data-mode=dark]{--text:var(--dark-fg);--soft:var(--dark-muted-text);--strong:var(--dark-accent-text);--strong2:var(--dark-accent2-text);background:var(--dark-bg)}
.slide-inner{position:relative;width:100%;max-width:1100px;margin:0 auto}
h1,h2,h3,h4,.number,.target,.total,.price,.chapter-number{font-family:var(--f-display);line-height:1.08;text-wrap:balance;font-variant-numeric:lining-nums}
h1{--size:clamp(2.75rem,7.5vw,6.5rem);font-weight:800;letter-spacing:-.02em}
.section-title{--size:clamp(2.1rem,4.8vw,4.1rem);font-weight:700;letter-spacing:-.015em}
h3{--size:clamp(1.25rem,1.1rem + .7vw,1.65rem);font-weight:600}
h4{--size:1.1rem;font-weight:600}
.lead{max-width:62ch;margin-top:1.4rem;font-size:clamp(1.1rem,1rem + .7vw,1.5rem);line-height:1.55;color:var(--text);white-space:pre-line}
.lead+*{margin-top:clamp(1.75rem,4vh,3rem)}
.section-title+:not(.lead){margin-top:clamp(1.75rem,4vh,3rem)}
.mono{font-family:var(--f-mono);font-size:.82em;letter-spacing:.01em}
.soft{color:var(--soft)}
.accent2{color:var(--strong2)}
.section-index,.eyebrow{margin-bottom:1rem;color:var(--strong);text-transform:uppercase;letter-spacing:.12em;font-size:.85rem}
.label{color:var(--soft);text-transform:uppercase;letter-spacing:.1em;font-size:.76rem}
.labelled{margin-top:1.1rem}
.labelled>.label{margin-bottom:.5rem}
`;

/** Headings shrink rather than break a word, but never below the size of ordinary text. */
const WHOLE_WORDS = `
h1,h2,h3,h4,dd{font-size:var(--size)}
@supports (width:1cqi){
:has(>h1,>h2,>h3,>h4,>dd){container-type:inline-size}
h1,h2,h3,h4,dd{font-size:min(var(--size),max(1rem,98cqi/var(--longest-word,1)))}
}
`;

/**
 * The ground style removes the browser's list markers, so these rules draw their own. A dash is
 * positioned absolutely, which is why its item must be relative. Sample posts get a bar at the
 * side instead: their later padding replaces the one they share with the other lists, at equal
 * specificity. They also keep the line breaks of the plan's text. The limit of 100% stops a long
 * chip from growing wider than its row.
 */
const LISTS = `
.bullets li,.chan-samples li,.chapter-list li{position:relative;padding-left:1.15em}
.bullets li+li{margin-top:.4rem}
.bullets li::before,.chapter-list li::before{content:"";position:absolute;left:0;top:.72em;width:.5em;height:2px;background:var(--accent)}
.chips{display:flex;flex-wrap:wrap;gap:.45rem}
.chips li{max-width:100%;padding:.2rem .75rem;border:1px solid var(--line);border-radius:99px;font-size:.85em}
.chan-samples{display:grid;grid-template-columns:minmax(0,1fr);gap:.7rem}
.chan-samples li{padding:.1rem 0 .1rem 1.1rem;border-left:3px solid var(--accent);white-space:pre-line}
.chapter-list li+li{margin-top:.5rem}
`;

/**
 * The inner min keeps a column from overflowing a container narrower than 17rem: in 15rem it is
 * 15rem wide. With 16px to the rem, the usual 1100px fit three columns, because four need at least
 * 4 × 272px + 3 × 16px = 1136px. The 1200px of the centred layout fit four. The persona treatments
 * select by attribute as well, so they outrank the plain card wherever they stand, and a treatment
 * without rules here looks like a plain card. Within them, border:0 must precede border-top, or it
 * would erase that line.
 */
const CARDS = `
.cards{display:grid;grid-template-columns:repeat(auto-fit,minmax(min(100%,17rem),1fr));gap:clamp(1rem,2vw,1.75rem)}
.card{padding:clamp(1.25rem,2vw,1.9rem);border:1px solid var(--line);border-radius:.35rem;text-align:left}
.card p{white-space:pre-line}
.card h3+p,.card p+p{margin-top:.6rem}
.card>.chips{margin-top:1.1rem}
.number{margin-bottom:.9rem;color:var(--strong);font-size:1.5rem;font-weight:700}
.tag{display:inline-block;max-width:100%;margin-bottom:.9rem;color:var(--strong);text-transform:uppercase;letter-spacing:.08em;font-size:.78rem}
.price{margin-top:.5rem;color:var(--strong);font-size:clamp(1.5rem,2.4vw,2.2rem);font-weight:700}
.needs{margin-top:1rem;padding-top:.9rem;border-top:1px solid var(--line)}
.sample-ad{margin-top:1.25rem;padding:1rem 1.1rem;border-left:3px solid var(--accent);background:color-mix(in srgb,var(--text) 5%,transparent)}
.sample-ad h4{margin:.4rem 0}
.personas[data-treatment=numbered-profiles]{grid-template-columns:1fr;gap:0}
.persona[data-treatment=numbered-profiles]{display:grid;grid-template-columns:clamp(3rem,9vw,7rem) minmax(0,1fr);padding:1.5rem 0;border:0;border-top:1px solid var(--line);border-radius:0}
.persona[data-treatment=numbered-profiles] .number{font-size:clamp(2rem,4vw,3rem)}
.persona[data-treatment=tiles]{border:0;border-top:4px solid var(--accent);border-radius:0;background:color-mix(in srgb,var(--text) 5%,transparent)}
`;

/**
 * Columns of a track grow but never shrink, so a full track overflows and scrolls. The 80% leaves
 * part of the next column visible as a hint: in a track of 300px a column takes 240px, the gap
 * 16px, and 44px remain. On the vertical spine, the dot's centre lies .1rem left of the step,
 * about the middle of the 3px line. Digits of equal width keep a target steady while it counts up.
 * The portal facts set --size instead of font-size, because a font-size here would switch off the
 * shrinking of long words.
 */
const TRACKS = `
.track,.timeline[data-viz=horizontal-track]{display:flex;gap:clamp(1rem,2vw,2rem);overflow-x:auto;padding-bottom:1rem;scroll-snap-type:x proximity}
.column,.timeline[data-viz=horizontal-track] .step{flex:1 0 min(80%,17rem);padding-top:1.1rem;border-top:3px solid var(--accent);text-align:left;scroll-snap-align:start}
.period{display:inline-block;color:var(--strong);text-transform:uppercase;letter-spacing:.08em}
.column h3{margin:.4rem 0 .9rem}
.step h3{margin-bottom:.8rem}
.step h3 .mono{margin-left:.4rem;font-weight:500}
.timeline[data-viz=vertical-spine]{display:grid;grid-template-columns:minmax(0,1fr);border-left:3px solid var(--accent)}
.timeline[data-viz=vertical-spine] .step{position:relative;padding:0 0 2rem 2rem}
.timeline[data-viz=vertical-spine] .step::before{content:"";position:absolute;left:-.55rem;top:.35rem;width:.9rem;height:.9rem;border-radius:50%;background:var(--accent)}
.timeline[data-viz=vertical-spine] .number{margin-bottom:.3rem}
.rows .row{display:grid;grid-template-columns:minmax(0,2fr) minmax(0,1fr) minmax(0,1fr);gap:.3rem 1.5rem;align-items:baseline;padding:1rem 0;border-top:1px solid var(--line);text-align:left}
.total{font-size:clamp(2.6rem,7vw,5.5rem);font-weight:800;color:var(--strong)}
.shares{margin-top:2rem}
.share{display:grid;grid-template-columns:minmax(0,1fr) fit-content(50%);gap:.35rem 1.5rem;padding:1rem 0;border-top:1px solid var(--line);text-align:left}
.share-name{font-weight:600}
.share-amount{min-width:0;text-align:right}
.share>.bar,.share>.soft{grid-column:1/-1}
.bar{height:6px;border-radius:3px;background:var(--line)}
.bar span{display:block;height:100%;border-radius:3px;background:var(--accent)}
.kpis{display:grid;grid-template-columns:repeat(auto-fit,minmax(min(100%,15rem),1fr));gap:clamp(1.5rem,3vw,3rem)}
.kpi{padding-top:1.1rem;border-top:3px solid var(--accent)}
.target{margin-bottom:.5rem;color:var(--strong);font-size:clamp(1.9rem,3.8vw,3.4rem);font-weight:800;font-variant-numeric:lining-nums tabular-nums}
.portal-facts{display:grid;grid-template-columns:repeat(auto-fit,minmax(min(100%,14rem),1fr));gap:clamp(1.5rem,4vw,3.5rem)}
.portal-facts dd{--size:clamp(1.5rem,2.8vw,2.5rem);margin-top:.5rem;font-family:var(--f-display);font-weight:600;line-height:1.25}
`;

/**
 * Isolation gives hero and close their own stacking context. Without it, the layers with a
 * negative z-index would slip behind the slide's background and vanish. From back to front there
 * are the picture or film at -2, a gradient at -1 that keeps the text readable, and the text. A
 * film hides the hero's picture, so the two never mix. The button resets the text shadow that it
 * would inherit from the slide. For the sides and corners on the right, the column widths and the
 * order are swapped together, so the wider column stays with the copy.
 */
const FULL_SLIDES = `
.slide[data-section=hero],.slide[data-section=close]{overflow:hidden;isolation:isolate}
.slide[data-section=hero]::before{content:"";position:absolute;inset:0;z-index:-2;background:var(--hero-img,none) center/cover no-repeat;opacity:.42}
.slide[data-section=hero]::after{content:"";position:absolute;inset:0;z-index:-1;background:linear-gradient(color-mix(in srgb,var(--dark-bg) 20%,transparent),color-mix(in srgb,var(--dark-bg) 82%,transparent))}
.scene{position:absolute;inset:0;z-index:-1;width:100%;height:100%;object-fit:cover}
.slide[data-section=hero] .scene{z-index:-2;opacity:.62}
.slide[data-section=hero]:has(.scene)::before{display:none}
.slide[data-section=hero] .slide-inner{text-shadow:0 1px 24px color-mix(in srgb,var(--dark-bg) 70%,transparent)}
.slide[data-section=hero] .lead{margin-top:2rem}
.slide[data-hero=split-hero]::before{left:54%}
.slide[data-hero=typographic-hero]::before{opacity:.18}
.scroll-cue{position:absolute;bottom:2rem;left:50%;width:2px;height:3.5rem;background:linear-gradient(transparent,var(--accent))}
.slide[data-section=close] .scene{z-index:-2;opacity:.7}
.slide[data-section=close]:has(.scene)::after{content:"";position:absolute;inset:0;z-index:-1;background:radial-gradient(color-mix(in srgb,var(--dark-bg) 35%,transparent),var(--dark-bg))}
.slide[data-section=close]:has(.scene) .slide-inner{text-shadow:0 1px 24px color-mix(in srgb,var(--dark-bg) 70%,transparent)}
.cta{display:inline-block;max-width:100%;margin-top:2.5rem;padding:1rem 2rem;border-radius:.3rem;background:var(--accent);color:var(--on-accent);font-size:1.2rem;font-weight:700;text-decoration:none;text-shadow:none}
.sign-off{margin-top:2.5rem;color:var(--soft);font-weight:600}
.chapter,.channel{display:grid;grid-template-columns:minmax(0,5fr) minmax(0,7fr);gap:clamp(2rem,6vw,6rem);align-items:center;width:100%;max-width:1200px;margin:0 auto}
.chapter-number{font-size:clamp(6rem,17vw,15rem);font-weight:800;line-height:.85;color:var(--strong)}
.chapter-figure .soft{margin-top:1.5rem}
.slide[data-side=r] .chapter{grid-template-columns:minmax(0,7fr) minmax(0,5fr)}
.slide[data-side=r] .chapter-figure{order:2;text-align:right}
.chapter-columns{display:grid;grid-template-columns:repeat(auto-fit,minmax(min(100%,14rem),1fr));gap:1rem 2.5rem}
.measured{margin-top:1.75rem;padding-top:1rem;border-top:1px solid var(--line);color:var(--strong2)}
[data-section=channel] .lead+*,[data-section=channel] .slide-inner>ul{margin-top:1.4rem}
.cine-media img{display:block;width:100%;height:min(66vh,44rem);object-fit:cover;border-radius:.35rem}
.slide[data-corner=tr] .channel,.slide[data-corner=br] .channel{grid-template-columns:minmax(0,7fr) minmax(0,5fr)}
.slide[data-corner=tr] .cine-media,.slide[data-corner=br] .cine-media{order:2}
`;

/**
 * The child selector matters: a channel with a picture has its .slide-inner inside the .channel
 * grid, where these widths must not apply. Slides of pure text match one attribute more, so their
 * 820px win over the 1200px of the same layout. The lead needs automatic margins of its own,
 * because it is limited to 62ch and would otherwise stay at the left while its text is centred.
 */
const LAYOUTS = `
.slide[data-layout=asymmetric-split]>.slide-inner{max-width:960px;margin-left:0}
.slide[data-layout=centered-editorial]>.slide-inner{max-width:1200px}
.slide[data-layout=centered-editorial][data-prose]>.slide-inner{max-width:820px;text-align:center}
.slide[data-layout=centered-editorial][data-prose] .lead{margin-inline:auto}
`;

/**
 * The animations. Hidden elements keep their position, so that the script finds them even if they are clipped to
 * nothing.
 */
const MOTION = `
.js .reveal{opacity:0;transition:opacity .7s,transform .7s,clip-path .7s;transition-timing-function:cubic-bezier(.2,.7,.2,1)}
.js .reveal[data-motion=fade-up]{transform:translateY(34px)}
.js .reveal[data-motion=slide-in]{transform:translateX(-40px)}
.js .reveal[data-motion=scale-in]{transform:scale(.94)}
.js .reveal[data-motion=mask-wipe]{clip-path:inset(-20rem 100% -20rem -20rem)}
.js .reveal.in{opacity:1;transform:none}
.js .reveal[data-motion=mask-wipe].in{clip-path:inset(-20rem)}
.cine-media{overflow:hidden}
.js .cine-media{transition:clip-path 1.1s cubic-bezier(.2,.7,.2,1)}
.js .cine-media img{transform:scale(1.16);transition:transform 1.35s cubic-bezier(.2,.7,.2,1)}
.js .cine-media[data-corner=tl]{clip-path:inset(0 100% 100% 0)}
.js .cine-media[data-corner=tr]{clip-path:inset(0 0 100% 100%)}
.js .cine-media[data-corner=br]{clip-path:inset(100% 0 0 100%)}
.js .cine-media[data-corner=bl]{clip-path:inset(100% 100% 0 0)}
.js .cine-media.in{clip-path:inset(0)}
.js .cine-media.in img{transform:none}
`;

/**
 * Proximity instead of mandatory snapping lets readers stop in the middle of a slide that is
 * taller than the screen, which can happen because slides only have a minimum height. The stop
 * rule keeps a fast swipe from skipping slides. These rules precede CIRCUMSTANCES, whose html
 * rules for print and reduced motion have the same specificity and switch snapping off only
 * because they come later.
 */
const SCROLL_DECK = `
html{scroll-snap-type:y proximity;scroll-behavior:auto}
.slide{scroll-snap-align:start;scroll-snap-stop:always}
`;

/**
 * The end state of all animations, used for reduced motion and for print. On paper, slides that
 * were never scrolled into view would otherwise still be hidden. It needs !important because the
 * rules for the single motions also match an attribute and are more specific. The .js prefix
 * mirrors the animations, which hide nothing unless that class is set.
 */
const SHOWN_AT_ONCE =
  ".js .reveal,.js .cine-media,.js .cine-media img{opacity:1!important;transform:none!important;clip-path:none!important;transition:none!important}";

/**
 * The narrow rules repeat .slide with an attribute to match the specificity of the wide ones, so
 * that their later position decides. A plain .channel would lose to the rule for corner "tr", and
 * the columns would stay side by side. Paper can't scroll, so tracks wrap there and show their
 * whole content. Slides give up the height of the screen in print and avoid breaking across pages,
 * while hero and close keep 60vh through their more specific selector.
 */
const CIRCUMSTANCES = `
@media (max-width:820px){
.chapter,.slide[data-side=r] .chapter,.channel,.slide[data-corner] .channel{grid-template-columns:minmax(0,1fr);gap:2rem}
.slide[data-side=r] .chapter-figure,.slide[data-corner] .cine-media{order:0;text-align:left}
.cine-media img{height:50vh}
.rows .row{grid-template-columns:minmax(0,1fr)}
.slide[data-hero=split-hero]::before{left:0}
}
@media (prefers-reduced-motion:reduce){
html{scroll-snap-type:none;scroll-behavior:auto}
${SHOWN_AT_ONCE}
}
@media print{
html{scroll-snap-type:none}
.slide{min-height:0;padding-block:2.25rem;break-inside:avoid}
.card{break-inside:avoid}
.slide[data-section=hero],.slide[data-section=close]{min-height:60vh}
.scroll-cue{display:none}
.track,.timeline[data-viz=horizontal-track]{flex-wrap:wrap;overflow:visible}
.cine-media img{height:22rem}
${SHOWN_AT_ONCE}
}
`;

/**
 * The order counts where selectors are equally specific. For example, .chapter-number gets a line
 * height of 1.08 from GROUND and .85 from FULL_SLIDES, and .tag replaces the font size of .mono.
 * Moving a block forward can therefore change the look without any error.
 */
export const BASE_STYLE = [GROUND, WHOLE_WORDS, LISTS, CARDS, TRACKS, FULL_SLIDES, LAYOUTS, MOTION].join("");
/**
 * These rules must come last, otherwise the styles that a look adds would override those for printing and reduced
 * motion.
 */
export const LAST_STYLE = SCROLL_DECK + CIRCUMSTANCES;
