import { defineConfig } from "vitest/config";

/** `npm test` runs both: the modules' own tests, and the whole app in the real browser. */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "modules",
          include: ["{src,stage,renderer,local-service,scripts}/**/*.test.{ts,tsx}"],
          testTimeout: 20_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
      {
        test: {
          name: "app",
          include: ["tests/**/*.test.ts"],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
});
