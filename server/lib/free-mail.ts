import listed from "email-providers/all.json" with { type: "json" };

/** Providers that the imported list lacks. */
const OTHERS = (
  "a1.net aol.de aon.at chello.at disroot.org duck.com fastmail.com gmx.ch gmx.li hispeed.ch magenta.de " +
  "mail.ch mail.de posteo.de posteo.net proximus.be riseup.net startmail.com sunrise.ch tuta.com " +
  "tuta.io tutamail.com tutanota.com tutanota.de vodafone.de xs4all.nl ziggo.nl zohomail.com ewetel.net " +
  "green.ch hotmail.ch inode.at kabsi.at netcologne.de netplus.ch osnanet.de quicknet.ch swissonline.ch " +
  "t-online.com unitybox.de vodafonemail.de vtxmail.ch zoho.eu"
).split(" ");

/** Services through which anybody can write: mailing lists, marketplaces, bookings and hidden addresses. */
const RELAYS = (
  "googlegroups.com groups.io yahoogroups.com addy.io anonaddy.com anonaddy.me mozmail.com " +
  "passinbox.com passmail.net privaterelay.appleid.com simplelogin.com simplelogin.co guest.airbnb.com " +
  "guest.booking.com members.ebay.com members.ebay.de marketplace.amazon.com marketplace.amazon.de " +
  "reply.github.com reply.linkedin.com"
).split(" ");

const domains: ReadonlySet<string> = new Set([...listed, ...OTHERS, ...RELAYS]);

/**
 * Whether anybody can get an address at this domain. If so, the domain doesn't show which client a sender belongs to.
 */
export function isFreeMailDomain(domain: string): boolean {
  return domains.has(domain.toLowerCase());
}
