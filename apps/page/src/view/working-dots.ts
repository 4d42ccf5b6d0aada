// The dots beside what is at work grow faint and strong again. An animation would have the browser look at the whole
// window 60 times a second, which costs a tenth of a core for as long as the agent works.
const BEAT_MS = 800;

export function moveWorkingDots(): void {
  const dots = document.getElementsByClassName("working-dot");
  let isFaint = false;
  setInterval(() => {
    isFaint = !isFaint;
    for (const dot of dots) dot.classList.toggle("faint", isFaint);
  }, BEAT_MS);
}
