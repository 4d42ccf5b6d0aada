// Beside the app's own thread: that is loading the app when its window comes.
import { workerData } from "node:worker_threads";
import { nameWindow } from "./x-window.ts";

const { path, title } = workerData;
await nameWindow(path, title);
