import { CircleUser, LogOut } from "lucide-react";
import { useState } from "react";
import { useAccount } from "../account.ts";
import { api } from "../../../api.ts";
import { Button } from "../../kit/index.ts";
import { Card, Row, SectionHeading } from "./layout.tsx";
import { ServiceUrlField } from "./service-url-field.tsx";

export function AccountSection() {
  const account = useAccount();
  const [signingOut, setSigningOut] = useState(false);
  const signOut = async () => {
    setSigningOut(true);
    await api.account.signOut().catch(() => {});
    setSigningOut(false);
  };
  return (
    <>
      <SectionHeading title="Account">
        AI features run through your Ostrel account. Nothing to set up: no API keys.
      </SectionHeading>
      <div className="flex flex-col gap-4">
        {account?.signedIn && (
          <Card>
            <Row
              label={
                <span className="flex items-center gap-2.5">
                  <CircleUser size={18} className="shrink-0 text-muted" />
                  <span className="truncate select-text" title={account.email ?? undefined}>
                    {account.email}
                  </span>
                </span>
              }
              control={
                <Button icon={<LogOut />} busy={signingOut} disabled={signingOut} onClick={signOut}>
                  Sign out
                </Button>
              }
            />
          </Card>
        )}
        {account && !account.serviceUrlLocked && (
          <Card>
            <ServiceUrlField current={account.serviceUrl} />
          </Card>
        )}
      </div>
    </>
  );
}
