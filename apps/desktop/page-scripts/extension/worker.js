// Empty on purpose: the desktop process itself runs its scripts in this worker.
