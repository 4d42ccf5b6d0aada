// What a server starts together, in order, and stops together, last one first.

export interface Service {
  start?: () => unknown;
  stop?: () => unknown;
}

export class ServiceList {
  readonly #services: Service[] = [];

  /** A service that is added later starts later and stops earlier. */
  add(service: Service): void {
    this.#services.push(service);
  }

  async start(): Promise<void> {
    for (const service of this.#services) await service.start?.();
  }

  /** Stops every one, whatever happens to the others; what failed is raised afterwards. */
  async stop(): Promise<void> {
    const failures: unknown[] = [];
    for (const service of this.#services.splice(0).reverse()) {
      try {
        await service.stop?.();
      } catch (failure) {
        failures.push(failure);
      }
    }
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, "Several services failed to stop");
  }
}
