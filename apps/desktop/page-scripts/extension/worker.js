// Empty: the desktop process itself runs what it needs here.
