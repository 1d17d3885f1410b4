/*
 * Judges the certificate of the home address by its expiry and by whether it is trusted.
 * `checkCertificate` reports every outcome as a line, while `certificateFault` returns only a
 * fault. Both read through `readOf` and share `faultOf`.
 */
import { errorMessage } from "../../../lib/log.js";
import { hostOf } from "../../../lib/public-addresses.js";
import type { Certificate } from "../certificate.js";
import { type CheckLine, fail, type LaunchCheck, type LaunchedSite, ok } from "./check-line.js";

const DAY_MS = 86_400_000;
const MIN_DAYS = 14;

type Site = Pick<LaunchedSite, "net" | "scope">;

export const checkCertificate: LaunchCheck = async (site) => {
  const { home } = site.scope;
  let certificate: Certificate;
  try {
    certificate = await readOf(site);
  } catch (error) {
    return [fail("certificate", `${home} could not be read (${errorMessage(error)}).`)];
  }
  // Faults come first, so an expired certificate isn't reported as having -1 days left.
  const fault = faultOf(site, certificate);
  if (fault) return [fault];
  const { days, date } = endOf(site, certificate);
  if (days < MIN_DAYS) return [fail("certificate", `${home} expires on ${date}: ${days} days left.`)];
  return [ok("certificate", `${home} valid until ${date} (${days} days left).`)];
};

/**
 * Describes why browsers reject the site's certificate. Null if they accept it, or if the certificate can't be read.
 */
export async function certificateFault(site: Site): Promise<CheckLine | null> {
  const certificate = await readOf(site).catch(() => null);
  return certificate && faultOf(site, certificate);
}

const readOf = ({ net, scope }: Site) => net.certificate(hostOf(new URL(scope.home)));

function faultOf(site: Site, certificate: Certificate): CheckLine | null {
  const { home } = site.scope;
  const { authorized, error } = certificate;
  const { days, date } = endOf(site, certificate);
  // Expiry is tested before trust, since an expired certificate is usually unauthorized too and
  // the date says more than the code.
  if (days < 0 || error === "CERT_HAS_EXPIRED") return fail("certificate", `${home} expired on ${date}.`);
  if (authorized) return null;
  return fail("certificate", `${home} is not trusted (${error ?? "unknown reason"}).`);
}

function endOf({ net }: Site, { validTo }: Certificate): { days: number; date: string } {
  // Rounds down: 13.9 days count as 13 and fail, and a certificate that ended 1 ms ago has -1 days
  // and counts as expired.
  const days = Math.floor((validTo - net.now()) / DAY_MS);
  return { days, date: new Date(validTo).toISOString().slice(0, 10) };
}
