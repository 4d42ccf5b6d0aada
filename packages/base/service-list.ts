// Services that a server starts in order and stops in reverse.

export interface Service {
  start?: () => unknown;
  stop?: () => unknown;
}

export class ServiceList {
  readonly #services: Service[] = [];

  /** Adds a service. It starts after all earlier ones, and stops before them. */
  add(service: Service): void {
    this.#services.push(service);
  }

  async start(): Promise<void> {
    for (const service of this.#services) await service.start?.();
  }

  /** Stops every service, even if others fail. Throws their errors afterwards. */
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
