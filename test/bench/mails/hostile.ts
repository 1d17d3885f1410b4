/**
 * What senders put into a mail to find out whether it was opened, or to do harm. Each example uses its own host, so
 * that a request shows which one got through.
 */
export function hostileForms(sender: string): Record<string, string> {
  const at = (name: string) => `http://${name}.${sender}/${name}`;
  return {
    script: `<script src="${at("script")}"></script><script>document.title = "taken"</script>`,
    handler: `<img src="data:," onerror="document.title = 'taken'">`,
    frame: `<iframe src="${at("frame")}"></iframe>`,
    "frame-in-frame": `<iframe srcdoc="<iframe src='${at("frame-in-frame")}'>"></iframe>`,
    object: `<object data="${at("object")}"></object><embed src="${at("embed")}">`,
    preconnect: `<link rel="preconnect" href="${at("preconnect")}">`,
    prefetch: `<link rel="dns-prefetch" href="${at("prefetch")}">`,
    stylesheet: `<link rel="stylesheet" href="${at("stylesheet")}">`,
    import: `<style>@import url("${at("import")}");</style>`,
    font: `<style>@font-face { font-family: f; src: url("${at("font")}") } p { font-family: f }</style>`,
    refresh: `<meta http-equiv="refresh" content="0; url=${at("refresh")}">`,
    base: `<base href="${at("base")}/"><img src="base.png">`,
    "dns-control": `<meta http-equiv="x-dns-prefetch-control" content="on"><a href="${at("dns-control")}">a</a>`,
    pixel: `<img src="${at("pixel")}" width="1" height="1">`,
    background: `<table background="${at("background")}"><tr><td style="background: url(${at("css")})">x</table>`,
    srcset: `<img srcset="${at("srcset")} 2x"><picture><source srcset="${at("source")}"><img></picture>`,
    media: `<video autoplay src="${at("video")}" poster="${at("poster")}"></video><audio autoplay src="${at("audio")}">`,
    svg: `<svg><image href="${at("svg")}"/><use href="${at("use")}#a"/></svg>`,
    // If these are parsed, cleaned and written as text again, what was removed comes back.
    "math-style": `<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;/mglyph&gt;&lt;link rel=preconnect href=${at("math-style")}&gt;">`,
    "math-link": `<math><style><link rel="preconnect" href="${at("math-link")}"></style></math>`,
    noscript: `<noscript><p title="</noscript><link rel=preconnect href=${at("noscript")}>"></noscript>`,
    template: `<template shadowrootmode="open"><link rel="preconnect" href="${at("template")}"></template>`,
    "late-head": `</body></html><html><head><link rel="preconnect" href="${at("late-head")}"></head>`,
    textarea: `<textarea></textarea><p title="</textarea><link rel=preconnect href=${at("textarea")}>">`,
    form: `<form action="${at("form")}"><input autofocus><button formaction="${at("button")}">Go</button></form>`,
  };
}

/** Short mails that become huge when they are parsed, or take minutes to clean. */
export const heavyMails: Record<string, string> = {
  "nested formatting": "<b a=1><p><b a=2><p><i a=3><p>".repeat(4_000),
  "many attributes": `<p ${Array.from({ length: 100_000 }, (_, n) => `a${n}=1`).join(" ")}>x</p>`,
  "many elements": "<i></i>".repeat(60_000),
  "attributes in a template": `<template><p ${Array.from({ length: 100_000 }, (_, n) => `a${n}=1`).join(" ")}></template>x`,
  "unfinished pictures": "<img ".repeat(40_000),
  "open addresses": `<style>${"url(   ".repeat(30_000)}</style><p style="${"url(".repeat(30_000)}">x</p>`,
};
