import type { PageRequest } from "../../../platform/contract.ts";
import type { RequestArgs, RequestChannel, RequestResult } from "../../../shared/bridge/index.ts";

/** What answers a group of channels: each channel has one handler, which may answer later. */
export type Handlers<Channels extends RequestChannel> = {
  [Channel in Channels]: (
    request: PageRequest,
    ...args: RequestArgs<Channel>
  ) => RequestResult<Channel> | Promise<RequestResult<Channel>>;
};

/** The channels of one group, such as "account". */
export type ChannelsOf<Group extends string> = Extract<RequestChannel, `${Group}:${string}`>;
