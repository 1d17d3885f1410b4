import listed from "email-providers/all.json" with { type: "json" };

/** Missing in the list. */
const OTHERS = [
  ...[
    "a1.net",
    "aol.de",
    "aon.at",
    "chello.at",
    "disroot.org",
    "duck.com",
    "fastmail.com",
    "gmx.ch",
    "gmx.li",
  ],
  ...[
    "hispeed.ch",
    "magenta.de",
    "mail.ch",
    "mail.de",
    "posteo.de",
    "posteo.net",
    "proximus.be",
    "riseup.net",
  ],
  ...["startmail.com", "sunrise.ch", "tuta.com", "tuta.io", "tutamail.com", "tutanota.com", "tutanota.de"],
  ...["vodafone.de", "xs4all.nl", "ziggo.nl", "zohomail.com"],
];

const domains: ReadonlySet<string> = new Set([...listed, ...OTHERS]);

/** Whether anybody may have an address there: such a domain says nothing about whose client somebody is. */
export function isFreeMailDomain(domain: string): boolean {
  return domains.has(domain.toLowerCase());
}
