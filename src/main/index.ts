import "./bootstrap.ts";
import { launch, prepareDesktop } from "./launch.ts";

await launch(await prepareDesktop({ entry: import.meta.filename }));
