// Port 8080 is taken when the app reaches another server there. One that listens on it gets the port in PORT.
const { Server } = require('node:net');
const { listen } = Server.prototype;
Server.prototype.listen = function (first, ...rest) {
  if (first == 8080) first = +process.env.PORT;
  else if (first?.port == 8080) first = { ...first, port: +process.env.PORT };
  return listen.call(this, first, ...rest);
};
