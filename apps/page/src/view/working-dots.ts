// Makes the dots pulse beside whatever is at work. A CSS animation would make the browser look at the whole window 60
// times a second. That costs a tenth of a core as long as the agent works.
const BEAT_MS = 800;

export function moveWorkingDots(): void {
  const dots = document.getElementsByClassName("working-dot");
  let isFaint = false;
  setInterval(() => {
    isFaint = !isFaint;
    for (const dot of dots) dot.classList.toggle("faint", isFaint);
  }, BEAT_MS);
}
