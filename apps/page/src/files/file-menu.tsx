// The menu on a file's name, anywhere in the conversation.
import type { DesktopApplication } from "@tidewell/types";
import { useEffect, useRef, useState } from "preact/hooks";
import { plainText } from "../cards/plain-text.ts";
import type { FileActions } from "./file-actions.ts";

/**
 * One menu serves all marked names, as it listens on the document and not on each name. `name` is
 * the path that the actions get, `shown` only the text at the top.
 */
export function FileMenu({ files }: { files: FileActions }) {
  const menu = useRef<HTMLDivElement>(null);
  const [name, setName] = useState("");
  const [shown, setShown] = useState("");
  const [applications, setApplications] = useState<DesktopApplication[]>();

  useEffect(() => {
    const open = (event: MouseEvent | KeyboardEvent) => {
      // The click may land on an element inside the marked one, so the search goes upwards. Clicks
      // on the menu's own buttons find no mark and pass through.
      const marked =
        event.target instanceof Element ? event.target.closest<HTMLElement>("[data-file]") : null;
      if (!marked || !menu.current) return;
      // Keep the click from opening or closing the step around the name.
      event.preventDefault();
      setName(marked.dataset.file ?? "");
      setShown(marked.dataset.name ?? "");
      // Without this, the programs found for the previous file would be offered for this one.
      setApplications(undefined);
      menu.current.showPopover({ source: marked });
      menu.current.querySelector("button")?.focus();
    };
    // Marked elements only have the role of a button, so the browser doesn't turn these keys into
    // clicks for all of them.
    const openByKey = (event: KeyboardEvent) => {
      if (event.key === "Enter" || event.key === " ") open(event);
    };
    // The controller itself serves as the listeners' options, because it has a `signal`. One abort
    // then removes both.
    const leaving = new AbortController();
    document.addEventListener("click", open, leaving);
    document.addEventListener("keydown", openByKey, leaving);
    return () => leaving.abort();
  }, []);

  // Closes the menu before the action starts. Its promise can be dropped because `FileActions`
  // turns failures into a notice.
  const choose = (act: () => Promise<void>) => () => {
    menu.current?.hidePopover();
    void act();
  };
  // While `applications` is undefined, the three first choices show. "Open with …" doesn't use
  // `choose`, so the menu stays open and the list replaces them.
  return (
    <div class="menu file-menu" popover="auto" ref={menu}>
      <p class="path" title={shown}>
        {plainText(shown)}
      </p>
      {applications ? (
        applications.map((application) => (
          <button
            type="button"
            key={application.appPath}
            onClick={choose(() => files.openWith(name, application))}
          >
            {application.icon ? <img src={application.icon} alt="" /> : <span class="no-icon" />}
            <span class="title">{application.name}</span>
          </button>
        ))
      ) : (
        <>
          <button type="button" onClick={choose(() => files.open(name))}>
            Open
          </button>
          <button type="button" onClick={choose(() => files.showInFolder(name))}>
            Show in folder
          </button>
          <button type="button" onClick={async () => setApplications(await files.applications(name))}>
            Open with …
          </button>
        </>
      )}
      {applications?.length === 0 && <p class="path">No programs were found.</p>}
    </div>
  );
}
