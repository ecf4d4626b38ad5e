import { appState } from "../workspace/index.ts";
import { desktop } from "./desktop.ts";

const DEVELOPMENT_SERVICE_URL = "http://localhost:3000";

/** A setting of the build. The address that stands in for it is reserved, so it belongs to nobody. */
export const productionServiceUrl = (): string =>
  desktop().app.serviceUrl?.replace(/\/+$/, "") || "https://ostrel.example";

/** Packaged apps speak with the production service and no other. */
export const serviceUrlLocked = (): boolean => desktop().app.packaged;

/** The address that applies when the settings name none. */
export function defaultServiceUrl(): string {
  if (serviceUrlLocked()) return productionServiceUrl();
  const named = process.env.OSTREL_SERVICE_URL?.trim();
  return named ? normaliseServiceUrl(named) : DEVELOPMENT_SERVICE_URL;
}

export function serviceUrl(): string {
  if (serviceUrlLocked()) return productionServiceUrl();
  const chosen = appState.getSettings().serviceUrl?.trim();
  return chosen ? normaliseServiceUrl(chosen) : defaultServiceUrl();
}

/** The path begins with a slash. */
export const serviceEndpoint = (pathname: string): string => serviceUrl() + pathname;

/** Origin and path, without a slash at the end. */
export function normaliseServiceUrl(value: string): string {
  const url = URL.parse(value.trim());
  if (!url)
    throw new Error(`Enter a full URL, like ${productionServiceUrl()} or ${DEVELOPMENT_SERVICE_URL}.`);
  if (url.protocol !== "https:" && url.protocol !== "http:")
    throw new Error("The service URL must start with https:// or http://.");
  return (url.origin + url.pathname).replace(/\/+$/, "");
}
