import { Cloud, ExternalLink, Layers, SlidersHorizontal, Zap } from "lucide-react";
import type { ReactNode } from "react";
import type { UpdateStatus } from "../../../../src/shared/app/updates.ts";
import { api } from "../../../api.ts";
import { AppLogo, AppMenuButton, Button, classes } from "../../kit/index.ts";
import { useUpdateStatus } from "../updates/index.ts";
import hero from "./hero.svg";
import { openPage, openSupport, SITE } from "./links.ts";

const YEAR = new Date().getFullYear();

const FEATURES = [
  { icon: <Zap />, title: "AI-powered workflow", body: "From idea to video in minutes." },
  {
    icon: <Layers />,
    title: "Multiple models",
    body: "Use the latest AI video, image and audio models.",
  },
  {
    icon: <SlidersHorizontal />,
    title: "Full editing suite",
    body: "Refine scenes, tweak styles and add audio with precision.",
  },
  {
    icon: <Cloud />,
    title: "Export anywhere",
    body: "High quality export for any platform or aspect ratio.",
  },
];

export function AboutView() {
  const status = useUpdateStatus();
  const caption = status && updateCaption(status);
  return (
    <div className="notices-on-top relative flex h-full flex-col">
      <img
        src={hero}
        alt=""
        draggable={false}
        className="absolute top-0 right-0 h-[340px] w-[45%] object-cover object-[62%_0] [mask-image:linear-gradient(to_right,transparent_2%,#000_50%),linear-gradient(#000_45%,transparent)] [mask-composite:intersect]"
      />
      <header className="window-handle relative grid h-11 shrink-0 place-items-center text-sm font-medium">
        <AppMenuButton corner />
        About Ostrel
      </header>
      <main className="relative flex min-h-0 flex-1 flex-col overflow-y-auto px-10 pt-4 pb-5">
        <div className="flex items-center gap-4">
          <AppLogo size={60} />
          <div>
            <h1 className="font-display text-[30px] leading-9 font-bold">Ostrel</h1>
            <p className="text-base text-muted">AI video creation for everyone</p>
          </div>
        </div>
        {/* The height is there before the version is. */}
        <div className="mt-4 flex h-6 items-center gap-3 text-xs">
          {status && (
            <span className="rounded-full border border-line bg-raised px-2.5 py-0.5 font-medium tabular-nums select-text">
              Version {status.currentVersion}
            </span>
          )}
          {caption && (
            <span className="flex items-center gap-1.5 text-muted">
              <span className={classes("size-1.5 rounded-full", DOTS[caption.dot])} />
              {caption.label}
            </span>
          )}
        </div>
        <div className="mt-auto max-w-[46ch] pt-8">
          <h2 className="font-display text-xl font-semibold text-balance">
            Turn your ideas into incredible videos.
          </h2>
          <p className="mt-2 text-base text-pretty text-muted">
            Write a prompt, generate, edit and export — all in one app. Ostrel combines the best AI models
            with a powerful, easy-to-use video editor built for creators, teams and businesses.
          </p>
        </div>
        <ul role="list" className="mt-7 grid grid-cols-4 gap-5">
          {FEATURES.map((feature) => (
            <Feature key={feature.title} {...feature} />
          ))}
        </ul>
        <nav aria-label="Ostrel on the web" className="mt-7 flex gap-6">
          <SiteLink label="FAQ" onClick={() => openPage(SITE.faq)} />
          <SiteLink label="Get support" onClick={openSupport} />
          <SiteLink label="Visit our website" onClick={() => openPage(SITE.home)} />
        </nav>
        <footer className="mt-4 flex items-end justify-between border-t border-line pt-4 text-xs text-muted">
          <div>
            <p>© {YEAR} Ostrel. All rights reserved.</p>
            <p className="mt-1 flex gap-2">
              <SmallLink label="Terms" path={SITE.terms} />
              <span aria-hidden>|</span>
              <SmallLink label="Privacy Policy" path={SITE.privacy} />
              <span aria-hidden>|</span>
              <SmallLink label="AI Usage Policy" path={SITE.aiUsage} />
            </p>
          </div>
          <Button onClick={() => void api.app.closeWindow()}>Close</Button>
        </footer>
      </main>
    </div>
  );
}

const DOTS = { muted: "bg-faint", accent: "bg-accent", success: "bg-success" };

function updateCaption({ state }: UpdateStatus): { label: string; dot: keyof typeof DOTS } | null {
  switch (state) {
    case "checking":
      return { label: "Checking", dot: "muted" };
    case "available":
    case "downloading":
    case "downloaded":
      return { label: "Update available", dot: "accent" };
    case "error":
      return null;
    default:
      return { label: "Up to date", dot: "success" };
  }
}

const Feature = ({ icon, title, body }: { icon: ReactNode; title: string; body: string }) => (
  <li>
    <span className="grid size-9 place-items-center rounded-lg bg-accent-soft text-accent-ink [&_svg]:size-4.5">
      {icon}
    </span>
    <h3 className="mt-2.5 text-sm font-semibold">{title}</h3>
    <p className="mt-0.5 text-xs text-pretty text-muted">{body}</p>
  </li>
);

const SiteLink = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <button
    type="button"
    onClick={onClick}
    className="flex items-center gap-1.5 rounded-xs text-sm text-muted transition-colors hover:text-ink"
  >
    <ExternalLink size={14} />
    {label}
  </button>
);

const SmallLink = ({ label, path }: { label: string; path: Parameters<typeof openPage>[0] }) => (
  <button
    type="button"
    onClick={() => openPage(path)}
    className="rounded-xs transition-colors hover:text-ink"
  >
    {label}
  </button>
);
