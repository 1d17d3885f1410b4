/** Returns a newsletter as shops send it: nested tables as high as the window, and a second logo for dark screens. */
export function newsletter(pictures: string): string {
  // Builds one product row for the outer table. The title is used three times: as the picture's
  // alternative text, as the heading, and percent-encoded in the link, where "Linen shirt" becomes
  // "Linen%20shirt". Title and text go into the markup unescaped, so a quote or an angle bracket
  // in them would change its structure.
  const row = (title: string, text: string) => `
    <tr><td style="padding: 24px 32px">
      <table role="presentation" width="100%" cellpadding="0" cellspacing="0"><tr>
        <td width="180" valign="top"><img src="${pictures}/product.png" width="160" height="120" alt="${title}"></td>
        <td valign="top" style="font-family: Georgia, serif">
          <h2 style="margin: 0 0 8px; font-size: 20px">${title}</h2>
          <p style="margin: 0 0 12px; color: #555555">${text}</p>
          <a href="https://shop.example/${encodeURIComponent(title)}" style="background: #0a5c4a; color: #ffffff; padding: 8px 16px; text-decoration: none">Look at it</a>
        </td>
      </tr></table>
    </td></tr>`;
  // Every picture address starts with `pictures`, so the caller decides which host a reader would
  // ask, also for the one-pixel image at the end. Both logos are in the markup and the style sheet
  // shows one: the rule that hides the dark logo has to stay before the media query, since rules
  // of equal weight are decided by order. The dark colour for `p` needs `!important` to win over
  // the inline colour in the rows.
  return `<!DOCTYPE html>
<html lang="en"><head><meta charset="utf-8"><title>Spring</title>
<style><!--
  html, body { height: 100%; margin: 0 }
  .outer { min-height: 100vh }
  .dark-logo { display: none }
  @media (prefers-color-scheme: dark) {
    .light-logo { display: none } .dark-logo { display: inline }
    .outer { background: #111111 !important } h2, p { color: #eeeeee !important }
  }
  @media (max-width: 480px) { td { display: block; width: auto !important } }
--></style></head>
<body bgcolor="#f3efe6">
<table class="outer" role="presentation" width="100%" height="100%" bgcolor="#f3efe6"><tr><td align="center">
  <table role="presentation" width="600" bgcolor="#ffffff" cellpadding="0" cellspacing="0">
    <tr><td align="center" style="padding: 32px">
      <img class="light-logo" src="${pictures}/logo.png" width="200" alt="The Linen Shop">
      <img class="dark-logo" src="${pictures}/logo-dark.png" width="200" alt="The Linen Shop">
    </td></tr>
    ${row("Linen shirt", "Woven in Portugal, washed twice, and soft from the first day.")}
    ${row("Summer dress", "Light enough for July, with pockets that hold a book.")}
    ${row("Table runner", "Three metres long. It takes spilled wine well.")}
    <tr><td align="center" style="padding: 24px; font-size: 12px; color: #888888">
      You get this since you bought here. <a href="https://shop.example/leave">Unsubscribe</a>
      <img src="${pictures}/open.gif" width="1" height="1" alt="">
    </td></tr>
  </table>
</td></tr></table>
</body></html>`;
}
