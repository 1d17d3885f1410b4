/*
 * Builds the addresses of the Google Ads and sign-in pages from two bases that environment
 * variables can override.
 */
import { digitsOf } from "../../../common/ads/customer-id.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

/**
 * Paths are appended with their own slash, so trailing ones would double it.
 */
const without = (address: string) => address.replace(/\/+$/, "");
/**
 * With `||`, a variable set to an empty string also falls back to the default.
 */
const adsAddress = () => without(process.env.PLENARA_GOOGLE_ADS_URL || ENDPOINTS.googleAds);
const accountsAddress = () => without(process.env.PLENARA_GOOGLE_ACCOUNTS_URL || ENDPOINTS.googleAccounts);

export const adsHost = () => new URL(adsAddress()).host;

/**
 * The page with the Ads accounts of one signed-in Google account. `authUser` is that account's position in Google's own
 * list.
 */
export const selectAccountUrl = (authUser = 0) => `${adsAddress()}/nav/selectaccount?authuser=${authUser}`;

/**
 * Encoded because a whole address is nested inside a query parameter.
 */
const afterwards = () => `continue=${encodeURIComponent(`${adsAddress()}/nav/selectaccount`)}`;
export const signInUrl = () => `${accountsAddress()}/AddSession?${afterwards()}`;
export const accountChooserUrl = () => `${accountsAddress()}/AccountChooser?${afterwards()}`;

export const conversionsUrl = (accountId: string, authUser: number) =>
  `${adsAddress()}/aw/conversions?__c=${digitsOf(accountId)}&authuser=${authUser}`;
