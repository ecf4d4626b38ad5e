/** What `GET /` of a local service answers, so that it isn't taken for another server on the same port. */
export const LOCAL_SERVICE = { service: "ostrel-local-service" };

const ANSWER_MS = 1000;

/** Whether a local service already runs at an address. */
export async function isLocalService(url: string): Promise<boolean> {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(ANSWER_MS) });
    const { service } = (await response.json()) as Partial<typeof LOCAL_SERVICE>;
    return service === LOCAL_SERVICE.service;
  } catch {
    return false;
  }
}
