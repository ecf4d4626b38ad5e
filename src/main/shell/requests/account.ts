import {
  acceptTerms,
  accountStatus,
  defaultServiceUrl,
  openPublicPage,
  openWebPage,
  sendCode,
  signOut,
  verifyCode,
  whenAccountRead,
} from "../../service/index.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const accountRequests: Handlers<ChannelsOf<"account">> = {
  "account:status": async () => {
    await whenAccountRead();
    return accountStatus();
  },
  "account:sendCode": (_request, email) => sendCode(email),
  "account:verify": (_request, email, code) => verifyCode(email, code),
  "account:signOut": signOut,
  "account:acceptTerms": acceptTerms,
  "account:openWeb": (_request, path) => openWebPage(path),
  "account:openPublic": (_request, path) => openPublicPage(path),
  "account:defaultServiceUrl": defaultServiceUrl,
};
