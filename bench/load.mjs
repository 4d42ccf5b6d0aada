// A load of keep-alive connections on one address: each sends its next request when it has the whole answer.
import { connect } from "node:net";

const CONNECTIONS = 32;

/**
 * Requests per second, how long the slowest hundredth took at least, in milliseconds, and the server's processor time
 * for each, in microseconds, from what `processorTime` reads.
 */
export async function measureLoad(port, request, seconds, processorTime = async () => 0) {
  const times = [];
  const sockets = Array.from({ length: CONNECTIONS }, () => {
    const socket = connect({ port, host: "127.0.0.1", noDelay: true }, send);
    let received = "";
    let sentAt = 0;
    function send() {
      sentAt = performance.now();
      socket.write(request);
    }
    socket.setEncoding("latin1").on("data", (text) => {
      received += text;
      if (!isWhole(received)) return;
      if (!/^HTTP\/1.1 2/.test(received)) throw new Error(`Unexpected answer: ${received.slice(0, 200)}`);
      received = "";
      times.push(performance.now() - sentAt);
      send();
    });
    return socket;
  });
  // The first second warms up.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const usedBefore = await processorTime();
  times.length = 0;
  const start = performance.now();
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
  const cost = ((await processorTime()) - usedBefore) / times.length;
  const rate = times.length / ((performance.now() - start) / 1000);
  for (const socket of sockets) socket.destroy();
  times.sort((a, b) => a - b);
  return { rate, cost, p99: times[Math.floor(times.length * 0.99)] };
}

function isWhole(answer) {
  const bodyStart = answer.indexOf("\r\n\r\n") + 4;
  if (bodyStart < 4) return false;
  const length = /\r\ncontent-length: (\d+)/i.exec(answer);
  return length ? answer.length >= bodyStart + Number(length[1]) : answer.endsWith("\r\n0\r\n\r\n");
}

export function getRequest(path, headers = {}) {
  const lines = Object.entries({ Host: "127.0.0.1", Accept: "application/json", ...headers });
  return [`GET ${path} HTTP/1.1`, ...lines.map(([name, value]) => `${name}: ${value}`), "\r\n"].join("\r\n");
}
