// Names the app's window, in a worker: when the window comes, the main thread is still busy loading the app.
import { workerData } from "node:worker_threads";
import { nameWindow } from "./x-window.ts";

const { path, title } = workerData;
await nameWindow(path, title);
