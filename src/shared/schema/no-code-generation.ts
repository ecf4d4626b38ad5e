import { z } from "zod";

// The validator would build faster code from text, which a page's content policy forbids. This has to run before
// the first schema is made.
z.config({ jitless: true });
