/*
 * Builds X.509 certificates from raw bytes: small helpers wrap content in DER fields,
 * `certificate` nests and signs them, and the result is PEM text. `openAuthority` makes one key
 * pair and keeps it in a closure, so the authority's own certificate and those from `issue` carry
 * signatures of the same key. A client has to load `pem` first, or it can't verify what `issue`
 * returns.
 */
import { generateKeyPairSync, type KeyObject, randomBytes, sign } from "node:crypto";

export interface CertificateAuthority {
  /** The value for `NODE_EXTRA_CA_CERTS`. */
  pem: string;
  issue(names: readonly string[], validTo: Date): { key: string; cert: string };
}

/** Issues certificates like an authority on the web. Only tests trust it. */
export function openAuthority(): CertificateAuthority {
  const keys = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const name = "Test authority";
  const inTenYears = new Date(Date.now() + 10 * 365 * 86_400_000);
  // Marks this certificate as one that may sign others. It is critical, so a client that doesn't
  // understand the extension has to reject the certificate.
  const isAuthority = extension("551d13", sequence(Buffer.from("0101ff", "hex")), true);
  const own = { subject: name, key: keys.publicKey, validTo: inTenYears, extensions: [isAuthority] };
  const issuer = { name, key: keys.privateKey };
  return {
    pem: certificate(own, issuer),
    issue(names, validTo) {
      const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
      // Each host gets its own field, so one certificate can cover several names. The first name
      // also becomes the subject.
      const hosts = sequence(...names.map((host) => field(0x82, Buffer.from(host))));
      const subject = {
        subject: names[0] ?? "",
        key: publicKey,
        validTo,
        extensions: [extension("551d11", hosts)],
      };
      const key = privateKey.export({ type: "pkcs8", format: "pem" }).toString();
      return { key, cert: certificate(subject, issuer) };
    },
  };
}

interface Subject {
  subject: string;
  key: KeyObject;
  validTo: Date;
  extensions: Buffer[];
}

const ECDSA_WITH_SHA256 = "2a8648ce3d040302";
const COMMON_NAME = "550403";

function certificate(
  { subject, key, validTo, extensions }: Subject,
  issuer: { name: string; key: KeyObject },
): string {
  const algorithm = sequence(objectId(ECDSA_WITH_SHA256));
  // X.509 fixes the order of these fields. The version is 2 because counting starts at zero, and
  // only version 3 certificates may have extensions. The serial number starts with a 1, which
  // keeps it positive whatever random bytes follow.
  const content = sequence(
    field(0xa0, field(0x02, Buffer.from([2]))),
    field(0x02, Buffer.concat([Buffer.from([1]), randomBytes(8)])),
    algorithm,
    nameOf(issuer.name),
    sequence(time(new Date("2020-01-01")), time(validTo)),
    nameOf(subject),
    key.export({ type: "spki", format: "der" }),
    field(0xa3, sequence(...extensions)),
  );
  // A DER bit string starts with the number of unused bits, here 0. The signature covers the exact
  // bytes of `content`, so the same buffer must go into the output.
  const signature = Buffer.concat([Buffer.from([0]), sign("sha256", content, issuer.key)]);
  const lines = sequence(content, algorithm, field(0x03, signature))
    .toString("base64")
    .match(/.{1,64}/g);
  return ["-----BEGIN CERTIFICATE-----", ...(lines ?? []), "-----END CERTIFICATE-----", ""].join("\n");
}

function field(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  // Lengths under 128 take one byte. Longer ones start with a byte that tells how many follow: 200
  // becomes 81 c8, and 300 becomes 82 01 2c. Content can have at most 65,535 bytes.
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => field(0x30, ...parts);
const objectId = (hex: string) => field(0x06, Buffer.from(hex, "hex"));
const nameOf = (text: string) =>
  sequence(field(0x31, sequence(objectId(COMMON_NAME), field(0x0c, Buffer.from(text)))));
/**
 * Keeps the digits and the final Z: 2020-01-01T00:00:00.000Z becomes 20200101000000Z.
 */
const time = (date: Date) => field(0x18, Buffer.from(`${date.toISOString().replace(/[-:T]|\.\d+/g, "")}`));

function extension(id: string, content: Buffer, isCritical = false): Buffer {
  // DER leaves out a value that equals its default, so the flag is only written when it is true.
  const critical = isCritical ? [field(0x01, Buffer.from([255]))] : [];
  return sequence(objectId(id), ...critical, field(0x04, content));
}
