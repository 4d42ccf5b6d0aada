// The service for crash reports. Stores them in `crashReports`, newest last.
import { parseJson } from "../http.mjs";

export const crashReportService = {
  "POST /crash-reports/**"({ state, text }) {
    // The first line describes the whole. Then each report has two lines: its kind and its content.
    const lines = text.split("\n").slice(1).map(parseJson);
    state.crashReports ??= [];
    for (let at = 0; at < lines.length; at += 2) {
      const [kind, report] = lines.slice(at, at + 2);
      if (kind?.type && report) state.crashReports.push({ kind: kind.type, ...report });
    }
    return {};
  },
};
